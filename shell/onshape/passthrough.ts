import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { OnshapeLogin } from "../../bridge/records";
import { messageOf } from "../forwarding/network-errors";
import { isSecret, makeSecret } from "../secrets";
import { clock } from "../surroundings";
import { onshapeKeepEnv } from "./agent-files";
import type { AskOnshape, OnshapeAnswer } from "./requests";

const SECRET_HEADER = "x-quarn-secret";
const BACKGROUND_HEADER = "x-quarn-background";

/** The longest that a question about the login waits for news. */
const HOLD_MS = 50_000;
const MAX_BODY = 2 ** 20;

interface Needs {
  request: AskOnshape;
  login(): OnshapeLogin;
  onLogin(hear: (login: OnshapeLogin) => void): () => void;
  /** Hears of every answer that goes to the agent. */
  answered(answer: OnshapeAnswer): void;
}

let agentEnv: Record<string, string> = {};

/** Tells the agent where to reach Onshape, while it can be reached, and where to keep its files. */
export const onshapeAgentEnv = (): Record<string, string> =>
  agentEnv.QUARN_ONSHAPE_URL ? { ...agentEnv, ...onshapeKeepEnv() } : {};

/** Opens the agent's way to Onshape: on this computer only, and only for who has this run's secret. */
export async function startPassthrough(needs: Needs, holdMs = HOLD_MS) {
  const secret = makeSecret();
  const server = createServer(async (request, response) => {
    try {
      if (!isAgent(request, host, secret)) {
        return json(response, 403, { error: "only the agent quarn started may ask" });
      }
      const { pathname, searchParams } = new URL(request.url ?? "", url);
      if (request.method === "GET" && pathname === "/status") {
        return await status(needs, response, searchParams.get("wait"), holdMs);
      }
      if (!request.url?.startsWith("/api/")) return json(response, 404, { error: "not here" });
      await forward(needs, request, response);
    } catch (error) {
      if (response.headersSent) response.end();
      else json(response, 502, { error: messageOf(error) });
    }
  });
  await new Promise<void>((listening, fail) => {
    server.on("error", fail).listen(0, "127.0.0.1", listening);
  });
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const url = `http://${host}`;
  agentEnv = { QUARN_ONSHAPE_URL: url, QUARN_ONSHAPE_SECRET: secret };
  return { url, secret, server };
}

/** Pages of a browser tell their origin, and may reach this port by another name. */
const isAgent = ({ headers }: IncomingMessage, host: string, secret: string) =>
  headers.origin === undefined &&
  headers.host === host &&
  isSecret(String(headers[SECRET_HEADER]), secret);

function json(response: ServerResponse, status: number, answer: object) {
  response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(answer));
}

async function forward(needs: Needs, request: IncomingMessage, response: ServerResponse) {
  const body = await bodyOf(request);
  const { "content-type": type, accept } = request.headers;
  const answer = await needs.request({
    method: request.method ?? "GET",
    path: request.url ?? "",
    headers: { ...(type && { "Content-Type": type }), ...(accept && { Accept: accept }) },
    ...(body.length > 0 && { body }),
    background: request.headers[BACKGROUND_HEADER] === "1",
  });
  needs.answered(answer);
  response.writeHead(answer.status, { ...answer.headers, "Content-Type": answer.contentType });
  response.end(answer.body);
}

/** What is too large is still read to its end: whoever sends it hears the answer only then. */
async function bodyOf(request: IncomingMessage): Promise<Buffer> {
  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of request) {
    size += part.length;
    if (size <= MAX_BODY) parts.push(part);
  }
  if (size > MAX_BODY) throw new Error("the request is too large");
  return Buffer.concat(parts);
}

/** Answers once the person signs in or out, when `wait` is how it stands now; else at once. */
async function status(
  { login, onLogin }: Needs,
  response: ServerResponse,
  wait: string | null,
  holdMs: number,
) {
  const signedIn = () => login().state === "signed-in";
  if (wait === String(signedIn())) {
    await new Promise<void>((news) => {
      const forget = onLogin(() => wait !== String(signedIn()) && over());
      const limit = clock.setTimeout(over, holdMs);
      response.once("close", over);
      function over() {
        clock.clear(limit);
        forget();
        news();
      }
    });
  }
  json(response, 200, { signedIn: signedIn(), name: signedIn() ? login().name : "" });
}
