/*
 * Answers the addresses that the pages load: `api` requests are carried to the server, while
 * `KEPT` and `pages` addresses become paths of local files. An `api` request passes through
 * `answer`, which takes blobs from the cache and forwards the rest, and then through `open`, which
 * makes any result readable, failures included. Streams that name their page are entered in the
 * shared `streams`, so that a newer one or `endStreams` can end them.
 */
import { protocol } from "electron";
import { PAGE } from "../../bridge/headers";
import { cachedBlob, KEPT, keptFile } from "../blob-cache";
import { built } from "../installation";
import { Away, away, wantsPicture } from "../missing-drive";
import { followed } from "./followed";
import { described, failed, isStream, messageOf, serverHop } from "./network-errors";
import { serverFetch } from "./server-fetch";
import { Streams } from "./streams";

const CORS = {
  "Access-Control-Allow-Origin": "*",
  "Access-Control-Allow-Headers": "*",
  "Access-Control-Allow-Methods": "GET, POST, PUT, OPTIONS",
  "Access-Control-Expose-Headers": "*",
};

const streams = new Streams();

/** Ends every stream the page has open. */
export const endStreams = (page: string) => streams.end(page);

/** Only possible before the application is ready. */
export function registerScheme() {
  const privileges = {
    standard: true,
    secure: true,
    supportFetchAPI: true,
    stream: true,
    corsEnabled: true,
  };
  const schemes = ["api", KEPT, "pages"];
  // Electron takes this call only once, so all the schemes have to be in one list.
  protocol.registerSchemesAsPrivileged(schemes.map((scheme) => ({ scheme, privileges })));
}

export function handleScheme() {
  const FILE_NOT_FOUND = -6;
  protocol.handle("api", async (request) => open(await answer(request)));
  protocol.registerFileProtocol(KEPT, ({ url }, give) => {
    const path = keptFile(url);
    give(path ? { path, headers: CORS } : { error: FILE_NOT_FOUND });
  });
  // Were the pages files to Chromium, they could load every other one of the computer.
  protocol.registerFileProtocol("pages", ({ url }, give) => {
    const [, file] = /^pages:\/\/quarn\/(index\.html|assets\/\w[\w.-]*)(#|$)/.exec(url) ?? [];
    give(file ? { path: built("pages", file) } : { error: FILE_NOT_FOUND });
  });
}

/** The same answer, readable for the pages. */
function open(answer: Response): Response {
  // The headers of a fetched answer cannot be changed, hence the copy; `set` replaces what the
  // server itself said under these names.
  const headers = new Headers(answer.headers);
  for (const [name, value] of Object.entries(CORS)) headers.set(name, value);
  const { body, status, statusText } = answer;
  return new Response(body, { status, statusText, headers });
}

async function answer(request: Request): Promise<Response> {
  if (request.method === "OPTIONS") {
    // Two hours, the longest that Chromium remembers an answer: else every call would ask anew.
    return new Response(null, { status: 204, headers: { "Access-Control-Max-Age": "7200" } });
  }

  const { pathname, search } = new URL(request.url);
  const type = request.headers.get("Content-Type") ?? "";
  const isCall = pathname.startsWith("/quarn.v1.");
  const caller = { type, hop: serverHop() };
  try {
    const sha = request.method === "GET" && /^\/blobs\/([0-9a-f]{64})$/.exec(pathname)?.[1];
    // Awaited here, so that a failure reaches the `catch` below instead of the caller.
    if (sha) return await file(sha, request);

    const forward = async (signal: AbortSignal) => {
      const { method, headers, body } = request;
      const answer = await serverFetch(pathname + search, { method, headers, body, signal });
      return isCall ? described(answer, caller) : answer;
    };
    const page = request.headers.get(PAGE);
    if (!isStream(type) || !page) return await forward(request.signal);

    const stream = streams.start(page, pathname, request.signal);
    try {
      return followed(await forward(stream.signal), stream.done);
    } catch (failure) {
      // `followed` did not take over `done`, so the entry and its abort listener are released
      // here.
      stream.done();
      throw failure;
    }
  } catch (failure) {
    if (isCall && !request.signal.aborted) return failed(failure, caller.hop, caller);
    return new Response(messageOf(failure), { status: 502 });
  }
}

async function file(sha: string, request: Request): Promise<Response> {
  try {
    return await cachedBlob(sha);
  } catch (failure) {
    // Every other failure goes on to `answer`, which makes it a 502.
    if (failure instanceof Away) return away(failure.drive, wantsPicture(request));
    throw failure;
  }
}
