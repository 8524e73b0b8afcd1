import { rmSync } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import { config, isConfigured } from "./config";
import { inTurn, PRIVATE, replaceNow } from "./files";
import { ACCOUNT, BRIDGE, described, failed, messageOf } from "./forwarding/network-errors";
import { serverFetch } from "./forwarding/server-fetch";
import { userFile } from "./installation";
import { isSecret, makeSecret } from "./secrets";

/**
 * The way of the `quarn` command to the account service, whose credential only the application can
 * open: a service on this computer, which tells its address and a secret in a file for its owner.
 */

const METHODS = ["GET", "HEAD", "POST", "PUT", "DELETE"];
const PATH =
  /^\/(quarn\.v1\.[A-Za-z]*Service\/[A-Za-z]+|blobs\/[0-9a-f]{64}|camera\/[\w/-]+)(\?[^\r\n]*)?$/;
/** The account's own business, and what is true only of the answer as it came to the application. */
const KEPT_BACK = [
  "set-cookie",
  "location",
  "transfer-encoding",
  "connection",
  "content-encoding",
  "content-length",
];

interface Bridge {
  server: Server;
  secret: string;
}

let open: Bridge | undefined;

const announcement = () => userFile("client-api.json");

/** Ends the service that runs, and starts one while the settings name an account. */
export async function startClientApi(): Promise<void> {
  stopClientApi();
  const record = config();
  if (!record.account || !isConfigured(record)) return;

  const secret = makeSecret();
  const server = createServer((request, response) => void answer(secret, request, response));
  // Files may take long to come.
  server.requestTimeout = 0;
  const bridge = { server, secret };
  open = bridge;
  try {
    await new Promise<void>((done, fail) => {
      // It closes without having listened when the next start comes quickly.
      server.once("error", fail).once("close", done).listen(0, "127.0.0.1", done);
    });
    await announce(bridge);
  } catch (error) {
    if (open === bridge) stopClientApi();
    throw error;
  }
}

async function announce(bridge: Bridge) {
  const at = bridge.server.address();
  if (!at || typeof at === "string") {
    if (open !== bridge) return; // Stopped already.
    throw new Error("Could not start the local command-line connection.");
  }
  const text = JSON.stringify({ server: `http://127.0.0.1:${at.port}`, token: bridge.secret });
  await inTurn(async () => {
    if (open !== bridge) return;
    await replaceNow(announcement(), text, PRIVATE);
    // Stopped while the file was on its way.
    if (open !== bridge) forget();
  });
}

/** All of it is done when this returns, as the application may be about to end. */
export function stopClientApi() {
  const bridge = open;
  open = undefined;
  bridge?.server.close();
  bridge?.server.closeAllConnections();
  forget();
}

/** The file may also be left from a run that was cut short. */
function forget() {
  try {
    rmSync(announcement(), { force: true });
  } catch {
    // Nobody answers to it any more.
  }
}

/** Whether the request comes from the command. A web page always tells where it comes from. */
function isOurs(secret: string, { headers }: IncomingMessage): boolean {
  if (!config().account || open?.secret !== secret) return false;
  if (headers.origin !== undefined || headers["sec-fetch-site"] !== undefined) return false;
  return isSecret(headers.authorization ?? "", `Bearer ${secret}`);
}

async function answer(secret: string, request: IncomingMessage, response: ServerResponse) {
  const { method = "", url = "" } = request;
  if (!isOurs(secret, request)) return void response.writeHead(401).end();
  if (!METHODS.includes(method) || !PATH.test(url)) return void response.writeHead(404).end();

  const gone = new AbortController();
  response.on("close", () => gone.abort());
  try {
    await send(await forward(request, gone.signal), response);
  } catch {
    // Broken off rather than ended, so that part of a file never passes for all of it.
    response.destroy();
  }
}

async function forward(request: IncomingMessage, signal: AbortSignal): Promise<Response> {
  const { method = "", url = "", headersDistinct } = request;
  const isCall = url.startsWith("/quarn.v1.");
  const headers = new Headers();
  for (const [name, values = []] of Object.entries(headersDistinct)) {
    headers.set(name, values.join(", "));
  }
  headers.delete("Cookie");
  const caller = { type: headers.get("Content-Type") ?? "", hop: ACCOUNT };
  const body = method === "GET" || method === "HEAD" ? undefined : request;
  try {
    const given = await serverFetch(url, { method, headers, body, signal });
    return isCall ? described(given, caller) : given;
  } catch (failure) {
    if (isCall) return failed(failure, BRIDGE, caller);
    return new Response(messageOf(failure), { status: 502 });
  }
}

async function send({ status, headers, body }: Response, response: ServerResponse) {
  response.writeHead(status, [...headers].filter(([name]) => !KEPT_BACK.includes(name)).flat());
  response.flushHeaders();
  if (body) await pipeline(Readable.fromWeb(body as ReadableStream), response);
  else response.end();
}
