import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { type DescMethod, fromBinary, fromJsonString, type Message } from "@bufbuild/protobuf";
import { Code, ConnectError, type Interceptor } from "@connectrpc/connect";
import { connectNodeAdapter } from "@connectrpc/connect-node";
import { driveHeader } from "../bridge/drive-name";
import { AWAY } from "../bridge/headers";
import { SHA256 } from "./blobs";
import { CallLog, methodNamed, routes } from "./calls";
import { reachOf } from "./onshape/reach";
import { WHO } from "./ports";
import { cameraPicture } from "./printers/camera";
import type { Quarn } from "./quarn";
import { Faults, type Simulation, simulationOf } from "./simulation";
import { VERSION } from "./version";

const WITHOUT_TOKEN = ["PairService.Join", "PairService.Prove"];
const LARGEST_MESSAGE = 256 * 1024 * 1024;

function answer(response: ServerResponse, status: number, text = ""): void {
  response.writeHead(status, { "Content-Type": "text/plain; charset=utf-8" }).end(text);
}

async function blob(quarn: Quarn, request: IncomingMessage, response: ServerResponse, url: URL) {
  const hash = url.pathname.slice("/blobs/".length);
  if (!SHA256.test(hash)) return answer(response, 404, "no such file");
  const missing = request.method === "PUT" ? "" : quarn.blobs.missing(hash);
  if (missing) {
    response.setHeader(AWAY, driveHeader(missing));
    return answer(response, 503, `On ${missing}, which is not connected`);
  }
  if (request.method === "PUT") {
    if (await quarn.blobs.receive(hash, request)) return answer(response, 200);
    return answer(response, 400, "the file that came is not the one named");
  }
  if (request.method !== "GET" && request.method !== "HEAD") return answer(response, 405);
  if (!quarn.blobs.has(hash)) {
    // Who only asks whether it is here is about to send it.
    if (request.method === "GET") quarn.blobs.keeper?.lost(hash);
    return answer(response, 404, "no such file");
  }
  response.writeHead(200, {
    "Content-Type": "application/octet-stream",
    "Content-Length": quarn.blobs.size(hash),
    "Cache-Control": "private, max-age=31536000, immutable",
  });
  if (request.method === "HEAD") response.end();
  else await pipeline(quarn.blobs.stream(hash), response);
}

async function camera(quarn: Quarn, response: ServerResponse, url: URL): Promise<void> {
  const picture = await cameraPicture(
    quarn,
    decodeURIComponent(url.pathname.slice("/camera/".length)),
  );
  response.setHeader("Cache-Control", "no-store");
  if (picture) response.writeHead(200, { "Content-Type": "image/jpeg" }).end(picture);
  else answer(response, 404, "no picture");
}

async function bodyOf(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  return Buffer.concat(chunks);
}

async function messageIn(request: IncomingMessage, { input }: DescMethod): Promise<Message> {
  const body = await bodyOf(request);
  const isJson = request.headers["content-type"]?.startsWith("application/json");
  return isJson ? fromJsonString(input, body.toString()) : fromBinary(input, body);
}

/** Answers the protocol, files and camera pictures; and, at /simulation, whoever has the secret to drive it. */
export function serverOf(quarn: Quarn, secret = ""): Server {
  const log = new CallLog();
  const faults = new Faults();
  const streams = new Set<ServerResponse>();
  const simulation: Simulation = simulationOf(quarn, log, faults, () => {
    for (const stream of streams) stream.destroy();
  });

  const guard: Interceptor = (next) => (request) => {
    const name = `${request.service.name}.${request.method.name}`;
    // Whoever joins has no token yet, only a code, and others tell theirs only to their own quarn.
    if (!WITHOUT_TOKEN.includes(name) && !quarn.access.allows(request.header.get("Authorization")))
      throw new ConnectError("this computer is not joined to this quarn", Code.Unauthenticated);
    // Hundreds of whole beds are kept only for whoever may ask for them.
    if (secret && !request.stream) log.note(request.method, request.message);
    faults.refuse(name);
    return next(request);
  };
  const calls = connectNodeAdapter({
    routes: routes(quarn),
    interceptors: [guard],
    readMaxBytes: LARGEST_MESSAGE,
    grpc: false,
    grpcWeb: false,
  });

  async function drive(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const told = await bodyOf(request)
      .then((body) => simulation(JSON.parse(body.toString() || "{}")))
      .then((answer) => ({ status: 200, answer }))
      .catch((error: Error) => ({ status: 400, answer: { error: error.message } }));
    response.writeHead(told.status, { "Content-Type": "application/json" });
    response.end(JSON.stringify(told.answer));
  }

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? "/", "http://quarn");
    const call = /^\/quarn\.v1\.(\w+)\/(\w+)$/.exec(url.pathname);
    const name = call ? `${call[1]}.${call[2]}` : (url.pathname.split("/")[1] ?? "");
    const method = methodNamed(name);
    if (method?.methodKind === "unary" && faults.keepsOff(name))
      log.note(method, await messageIn(request, method));
    if (await faults.meet(name, response)) return;
    if (call) {
      if (name === "WatchService.Watch") {
        streams.add(response);
        response.on("close", () => streams.delete(response));
      }
      return calls(request, response);
    }
    if (url.pathname === WHO) {
      const who = JSON.stringify({ ...quarn.identity, version: VERSION });
      response.writeHead(200, { "Content-Type": "application/json" }).end(who);
      return;
    }
    const authorization = request.headers.authorization;
    if (url.pathname === "/simulation" && secret) {
      const mayDrive = request.method === "POST" && authorization === `Bearer ${secret}`;
      return mayDrive ? drive(request, response) : answer(response, 401);
    }
    if (!quarn.access.allows(authorization)) return answer(response, 401);
    if (url.pathname === "/agent")
      return reachOf(quarn).hear(request, response, quarn.access.nameOf(authorization));
    if (url.pathname.startsWith("/blobs/")) return blob(quarn, request, response, url);
    if (url.pathname.startsWith("/camera/")) return camera(quarn, response, url);
    answer(response, 404);
  }

  return createServer((request, response) => {
    handle(request, response).catch((error: unknown) => {
      if (response.destroyed) return;
      console.error(`${request.method} ${request.url}: ${error}`);
      if (response.headersSent) response.destroy();
      else if (error instanceof ConnectError)
        answer(response, error.code === Code.ResourceExhausted ? 507 : 400, error.rawMessage);
      else answer(response, 400, error instanceof Error ? error.message : String(error));
    });
  });
}
