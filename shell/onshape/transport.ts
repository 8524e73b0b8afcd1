/*
 * Sends requests to Onshape through Electron's net with the cookies of a session, and gathers each
 * answer into one object. Anything but GET and HEAD first gets the headers from writing. In send,
 * events settle a single promise: whichever comes first of answer, redirect, error or time limit
 * wins, and later ones change nothing.
 */
import { net, type Session } from "electron";
import { ONSHAPE } from "../../bridge/onshape";
import { clock } from "../surroundings";
import type { AskOnshape, OnshapeAnswer, OnshapeRequest } from "./requests";

/** The longest that one request to Onshape may take. */
export const TIMEOUT_MS = 180_000;

/**
 * In order of preference.
 */
const TOKEN_COOKIES = ["XSRF-TOKEN", "xsrf", "csrf-token"];

type Headers = Record<string, string | string[]>;

/** Asks Onshape with the login that a session holds. */
export const createTransport =
  (session: Session): AskOnshape =>
  async (request) => {
    const reads = ["GET", "HEAD"].includes(request.method);
    const { headers } = request;
    return send(session, request, reads ? headers : await writing(session, headers), reads);
  };

/** What Onshape's own pages add to a request that changes something. */
async function writing(session: Session, own: Record<string, string>) {
  // The caller's own headers come last and so replace Origin and Referer.
  const headers = { Origin: ONSHAPE, Referer: `${ONSHAPE}/documents`, ...own };
  const cookies = await session.cookies.get({ url: ONSHAPE });
  const token = TOKEN_COOKIES.flatMap((name) => cookies.filter((one) => one.name === name))[0];
  return token ? { ...headers, "X-XSRF-TOKEN": decoded(token.value) } : headers;
}

/**
 * A value with a stray percent sign, such as "5%", makes decodeURIComponent throw and is then used
 * as it stands.
 */
function decoded(value: string): string {
  try {
    return decodeURIComponent(value);
  } catch {
    return value;
  }
}

/** Only reads follow redirects; for anything else the redirect itself is the answer. */
async function send(
  session: Session,
  { method, path, body }: OnshapeRequest,
  headers: Record<string, string>,
  reads: boolean,
): Promise<OnshapeAnswer> {
  // Moves on with each redirect followed, so the answer tells where it came from.
  let url = ONSHAPE + path;
  const sent = net.request({
    method,
    url,
    session,
    headers,
    useSessionCookies: true,
    redirect: "manual",
  });
  // Covers the whole exchange, redirects and body included.
  const limit = clock.setTimeout(() => sent.abort(), TIMEOUT_MS);
  try {
    return await new Promise((resolve, reject) => {
      sent.on("redirect", (status, _method, target, given) => {
        if (!reads) return resolve(answer(status, given, [], url));
        url = target;
        // Has to be called within this event, or Electron cancels the request.
        sent.followRedirect();
      });
      sent.on("response", (response) => {
        const parts: Buffer[] = [];
        response.on("data", (part) => parts.push(part));
        response.on("end", () =>
          resolve(answer(response.statusCode, response.headers, parts, url)),
        );
        response.on("error", reject);
      });
      // Only the limit above aborts, hence the message.
      sent.on("abort", () => reject(new Error("Onshape took too long to answer")));
      sent.on("error", reject);
      // A read is sent without its body even if it was given one.
      sent.end(reads || !body ? undefined : Buffer.from(body));
    });
  } finally {
    clock.clear(limit);
  }
}

function answer(status: number, given: Headers, parts: Buffer[], url: string): OnshapeAnswer {
  // A value may be a list: "Retry-After" with ["7"] becomes "retry-after" with "7".
  const headers = Object.fromEntries(
    Object.entries(given).map(([name, value]) => [name.toLowerCase(), [value].flat().join(", ")]),
  );
  return {
    status,
    contentType: headers["content-type"] || "application/octet-stream",
    headers: Object.fromEntries(
      Object.entries(headers).filter(([name]) => /^(x-rate|retry-after)/.test(name)),
    ),
    body: Buffer.concat(parts),
    url,
  };
}
