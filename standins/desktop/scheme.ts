import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { Readable } from "node:stream";
import type { ReadableStream as NodeStream } from "node:stream/web";
import type { CustomScheme, Protocol } from "electron";
import { listen } from "../listen";
import { strict, unsupported } from "./strict";

type Handler = (request: Request) => Response | Promise<Response>;

const handlers = new Map<string, Handler>();
let schemes: CustomScheme[] = [];
let ready = false;

export const schemesAreFixed = (): void => {
  ready = true;
};

/** The schemes that pages may fetch. */
export const fetchable = (): string[] =>
  schemes.filter((one) => one.privileges?.supportFetchAPI).map((one) => one.scheme);
export const registered = (): string[] => schemes.map((one) => one.scheme);

export const protocol = strict("protocol", {
  registerSchemesAsPrivileged(given: CustomScheme[]) {
    if (ready) {
      throw new Error("protocol.registerSchemesAsPrivileged should be called before app is ready");
    }
    schemes = given;
  },
  handle(scheme: string, handler: Handler) {
    if (!registered().includes(scheme)) unsupported(`the unregistered scheme ${scheme}`);
    if (handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
    handlers.set(scheme, handler);
  },
  unhandle(scheme: string) {
    if (!handlers.delete(scheme)) throw new Error(`Failed to unhandle protocol: ${scheme}`);
  },
  isProtocolHandled: (scheme: string) => handlers.has(scheme),
} satisfies Partial<Record<keyof Protocol, unknown>>);

/** The handler's answer; as in Electron, a page that gives up never aborts the request's signal. */
export async function answer(address: string, init: RequestInit): Promise<Response> {
  const handler = handlers.get(new URL(address).protocol.slice(0, -1));
  if (!handler) throw new Error(`Nothing answers ${address}.`);
  return handler(new Request(address, init));
}

/** As in Electron, Chromium keeps no answer: writing it to disk takes longer than sending it. */
const NOT_KEPT = { "cache-control": "no-store" };

/** Headers of the way to the loopback port, which the handler would not see in Electron. */
const OF_THE_WAY = new Set(["host", "connection", "content-length", "transfer-encoding"]);

async function pass(address: string, from: IncomingMessage, to: ServerResponse): Promise<void> {
  const headers = new Headers();
  for (const [name, value] of Object.entries(from.headers)) {
    if (value !== undefined && !OF_THE_WAY.has(name)) headers.set(name, String(value));
  }
  const method = from.method ?? "GET";
  const hasBody = "transfer-encoding" in from.headers || Number(from.headers["content-length"]) > 0;
  const init = hasBody
    ? { method, headers, body: Readable.toWeb(from) as ReadableStream, duplex: "half" }
    : { method, headers };
  const response = await answer(address, init);
  if (response.type === "error") throw new Error("The handler answered with an error.");
  const told = { ...Object.fromEntries(response.headers), ...NOT_KEPT };
  to.writeHead(response.status, response.statusText, told);
  to.flushHeaders();
  const body = response.body ? Readable.fromWeb(response.body as NodeStream) : undefined;
  if (!body) {
    to.end();
    return;
  }
  // The page has gone or given up: the handler's body is cancelled.
  to.on("close", () => body.destroy());
  body.on("error", () => to.destroy());
  body.pipe(to);
}

const parcels = new Map<string, string>();

/** Leaves a large message for its page to fetch, which is many times faster than telling it. */
export function leaveParcel(message: string): string {
  const id = randomBytes(8).toString("hex");
  parcels.set(id, message);
  return id;
}

function handParcel(id: string, to: ServerResponse): void {
  to.writeHead(200, { "access-control-allow-origin": "*", ...NOT_KEPT }).end(parcels.get(id));
  parcels.delete(id);
}

let opened = "";
/** The address that answers what pages fetch, with `*` for a host of the caller's choice. */
export const loopback = (): string => opened;

export async function openLoopback(): Promise<void> {
  const secret = randomBytes(16).toString("hex");
  const server = createServer((request, response) => {
    const [, given, scheme, ...rest] = (request.url ?? "").split("/");
    if (given !== secret) {
      response.writeHead(403).end();
      return;
    }
    if (scheme === "parcel") {
      handParcel(rest.join(), response);
      return;
    }
    pass(`${scheme}://${rest.join("/")}`, request, response).catch((error: unknown) => {
      if (!response.destroyed) console.error(`${request.url}:`, error);
      response.destroy();
    });
  });
  // Calls may be held for as long as they like.
  Object.assign(server, { keepAliveTimeout: 0, requestTimeout: 0, headersTimeout: 0 });
  opened = `http://*.localhost:${await listen(server)}/${secret}`;
}
