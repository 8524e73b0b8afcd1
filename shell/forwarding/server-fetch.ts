import { config } from "../config";
import { inWords } from "./frayed";

export interface ServerRequest {
  method?: string;
  headers?: HeadersInit;
  /** A stream is sent as it is read. */
  body?: BodyInit | null;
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
  const { account, server, token } = config();
  if (!server || !token) throw new Error("quarn is not connected to a server");

  const headers = new Headers(request.headers);
  for (const name of CLIENTS_OWN) headers.delete(name);
  headers.set("Authorization", `Bearer ${token}`);
  const address = server.replace(/\/$/, "");
  const answer = await send(address + path, { ...request, headers });
  if (!isRedirect(answer)) return answer;

  discard(answer);
  const isFileRead = (request.method ?? "GET") === "GET" && FILE_PATH.test(path);
  if (account || !isFileRead) throw new Error("Unexpected server redirect.");
  const target = downloadAddress(answer.headers.get("Location"), address);
  // The token stays between this computer and the server.
  const download = await send(target, { signal: request.signal });
  if (!isRedirect(download)) return download;
  discard(download);
  throw new Error("Unexpected server redirect.");
}

async function send(address: string, request: ServerRequest): Promise<Response> {
  const init = { ...request, redirect: "manual", duplex: "half" } as RequestInit;
  const answer = await fetch(address, init).catch((failure) => {
    throw inWords(failure);
  });
  if (!answer.headers.has("Content-Encoding")) return answer;
  // The client has unpacked the body, so both headers speak of bytes that are gone.
  const headers = new Headers(answer.headers);
  headers.delete("Content-Encoding");
  headers.delete("Content-Length");
  const { body, status, statusText } = answer;
  return new Response(body, { status, statusText, headers });
}

const isRedirect = ({ status }: Response) => status >= 300 && status < 400;

/** An unread body would hold its connection. */
function discard(answer: Response) {
  answer.body?.cancel().catch(() => {});
}

function downloadAddress(location: string | null, server: string): string {
  const target = location && URL.canParse(location, server) ? new URL(location, server) : undefined;
  if (!target || !/^https?:$/.test(target.protocol) || target.username || target.password)
    throw new Error("Invalid file download address.");
  return target.href;
}
