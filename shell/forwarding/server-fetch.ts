import { config } from "../config";
import { discard } from "../discard";
import { hostStarted } from "../server/host";
import { getsThrough, newConnections } from "./connections";
import { inWords } from "./network-errors";
import { firstAnswer, type Sending } from "./second-try";
import { attempt, endSilentStreams } from "./timeouts";

/** Bytes that come bit by bit are sent as they come. */
type Body = BodyInit | AsyncIterable<Uint8Array> | null;

interface ServerRequest {
  method?: string;
  headers?: HeadersInit;
  /** Of a request that may be sent twice, what gives the body anew for each time. */
  body?: Body | (() => Body);
  signal?: AbortSignal | null;
}

const FILE_PATH = /^\/blobs\/[0-9a-f]{64}(\?|$)/;

/** About the connection and not the message, or for the client to say, as what it can unpack. */
const CLIENTS_OWN = [
  "accept-encoding",
  "connection",
  "content-length",
  "expect",
  "host",
  "keep-alive",
  "transfer-encoding",
  "upgrade",
];

/** One request to the server of the settings, with their token. `path` includes the query. */
export async function serverFetch(path: string, request: ServerRequest = {}): Promise<Response> {
  await hostStarted();
  const { account, server, token } = config();
  if (!server || !token) throw new Error("quarn is not connected to a server");

  const headers = new Headers(request.headers);
  for (const name of CLIENTS_OWN) headers.delete(name);
  headers.set("Authorization", `Bearer ${token}`);
  const address = server.replace(/\/$/, "");
  const isFileRead = (request.method ?? "GET") === "GET" && FILE_PATH.test(path);
  const mayLieElsewhere = isFileRead && !account;
  const redirect = mayLieElsewhere ? "manual" : "error";
  const answer = await send(address + path, { ...request, headers }, redirect);
  if (!mayLieElsewhere || answer.status < 300 || answer.status >= 400) return answer;

  discard(answer);
  const target = downloadAddress(answer.headers.get("Location"), address);
  // The token stays between this computer and the server.
  return send(target, { signal: request.signal }, "error");
}

async function send(
  address: string,
  request: ServerRequest,
  redirect: RequestRedirect,
): Promise<Response> {
  const answer = await answerTo(address, request, redirect).catch((failure) => {
    throw failure.cause?.message === "unexpected redirect"
      ? new Error("Unexpected server redirect.")
      : inWords(failure);
  });
  if (!answer.headers.has("Content-Encoding")) return answer;
  // The client has unpacked the body, so both headers speak of bytes that are gone.
  const headers = new Headers(answer.headers);
  headers.delete("Content-Encoding");
  headers.delete("Content-Length");
  const { body, status, statusText } = answer;
  return new Response(body, { status, statusText, headers });
}

/**
 * With redirects as errors the client sends a body as it is read. Otherwise it would keep all of it,
 * to be able to send it again.
 */
function answerTo(address: string, request: ServerRequest, redirect: RequestRedirect) {
  const { method = "GET", body } = request;
  const headers = new Headers(request.headers);
  const began = performance.now();
  const ask = ({ isAlone, lost, sent }: Sending) => {
    const dispatcher = isAlone ? newConnections() : undefined;
    const given = typeof body === "function" ? noted(body(), sent) : body;
    const how = { method, headers, body: given, redirect, duplex: "half", dispatcher };
    return attempt(
      (signal) => fetch(address, { ...how, signal } as RequestInit),
      method,
      headers,
      [request.signal, lost].filter((signal) => signal != null),
    );
  };
  if (method === "GET" || method === "HEAD" || typeof body === "function")
    return firstAnswer(ask, {
      getThrough: () => getsThrough(address, headers.get("Authorization") ?? ""),
      lost: () => endSilentStreams(began),
    });
  // It is sent only once, and so on a connection that cannot have been lost.
  return ask({ isAlone: true });
}

/** The same body, which tells the size of each piece that is taken from it. */
const noted = (body: Body, sent = (_bytes: number) => {}) =>
  typeof body === "object" && body && Symbol.asyncIterator in body ? piecesOf(body, sent) : body;

async function* piecesOf(body: AsyncIterable<Uint8Array>, sent: (bytes: number) => void) {
  for await (const piece of body) {
    sent(piece.length);
    yield piece;
  }
}

function downloadAddress(location: string | null, server: string): string {
  const target = location && URL.canParse(location, server) ? new URL(location, server) : undefined;
  if (!target || !/^https?:$/.test(target.protocol) || target.username || target.password)
    throw new Error("Invalid file download address.");
  return target.href;
}
