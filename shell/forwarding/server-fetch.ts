import { config } from "../config";
import { discard } from "../discard";
import { hostStarted } from "../server/host";
import { inWords } from "./network-errors";
import { attempt } from "./timeouts";

interface ServerRequest {
  method?: string;
  headers?: HeadersInit;
  /** Bytes that come bit by bit are sent as they come. */
  body?: BodyInit | AsyncIterable<Uint8Array> | null;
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

/**
 * With redirects as errors the client sends a body as it is read. Otherwise it would keep all of it,
 * to be able to send it again.
 */
async function send(
  address: string,
  { method = "GET", headers, body, signal: cancelled }: ServerRequest,
  redirect: RequestRedirect,
): Promise<Response> {
  const ask = (signal: AbortSignal) =>
    fetch(address, { method, headers, body, signal, redirect, duplex: "half" } as RequestInit);
  const answer = await attempt(ask, method, new Headers(headers), cancelled).catch((failure) => {
    throw failure.cause?.message === "unexpected redirect"
      ? new Error("Unexpected server redirect.")
      : inWords(failure);
  });
  if (!answer.headers.has("Content-Encoding")) return answer;
  // The client has unpacked the body, so both headers speak of bytes that are gone.
  const unpacked = new Headers(answer.headers);
  unpacked.delete("Content-Encoding");
  unpacked.delete("Content-Length");
  const { status, statusText } = answer;
  return new Response(answer.body, { status, statusText, headers: unpacked });
}

function downloadAddress(location: string | null, server: string): string {
  const target = location && URL.canParse(location, server) ? new URL(location, server) : undefined;
  if (!target || !/^https?:$/.test(target.protocol) || target.username || target.password)
    throw new Error("Invalid file download address.");
  return target.href;
}
