/*
 * Runs the command-line bridge between a small HTTP service, which plays the account service, and
 * `ask`, which plays the command. `ask` reads the address and the secret from the announced file
 * at each call, so it reaches whatever bridge that file names. A test swaps `answer` to change
 * what the service does, or `desk.record` to change the account. Service, settings and bridge have
 * to be set up in that order, because the service's port goes into the settings and the bridge
 * checks them when it starts.
 */
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, request, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startClientApi, stopClientApi } from "./client-api";
import type { Config } from "./config";

const desk = vi.hoisted(() => ({ folder: "", record: {} as Config }));
vi.mock("electron", () => ({ app: { getPath: () => desk.folder } }));
// As `isConfigured` holds here, `account` alone decides whether a start opens a bridge.
vi.mock("./config", () => ({
  config: () => desk.record,
  isConfigured: () => true,
  isHost: () => false,
}));

const LIST = "/quarn.v1.QueueService/ListQueue";
const file = () => join(desk.folder, "client-api.json");
const announced = () => JSON.parse(readFileSync(file(), "utf8"));

/** What the account service does with a call; it answers with what it was sent. */
let answer: (request: IncomingMessage, response: ServerResponse) => void;
/**
 * `answer` is looked up at each request, so a test may replace it while the service runs.
 */
const service = createServer((request, response) => answer(request, response));

beforeEach(async () => {
  desk.folder = mkdtempSync(join(tmpdir(), "quarn-client-api-"));
  await once(service.listen(0, "127.0.0.1"), "listening");
  const server = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  desk.record = { account: true, hosting: false, server, token: "credential", device: "" };
  answer = async (request, response) => {
    // One header that `KEPT_BACK` names, and one of the service's own that has to pass.
    const headers = { "Content-Type": "application/json", "Set-Cookie": "a=b", "X-Own": "1" };
    response.writeHead(200, headers);
    const { method, url, headers: given } = request;
    response.end(JSON.stringify({ method, url, given, body: await text(request) }));
  };
  await startClientApi();
});
afterEach(async () => {
  stopClientApi();
  // Connections left open would hold back `close`.
  service.closeAllConnections();
  // `close` reports an error when a test has closed the service already. Here that becomes the
  // promise's value, so the cleanup goes on.
  await new Promise((closed) => service.close(closed));
  rmSync(desk.folder, { recursive: true });
});

interface Asked {
  method?: string;
  headers?: Record<string, string | undefined>;
  body?: string;
}

/** Asks as the command does; `fetch` would not let a test choose every header. */
async function ask(path: string, { method = "POST", headers = {}, body }: Asked = {}) {
  const { server, token } = announced();
  const all = { Authorization: `Bearer ${token}`, "Content-Type": "application/json", ...headers };
  // A header given as undefined takes away the default of that name, as the case without
  // `Authorization` needs.
  const given = Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined));
  const asked = request(server + path, { method, headers: given as Record<string, string> });
  asked.end(body);
  // The response is handed over once its headers are in, its body unread, so that a test can see
  // the body break off or leave it.
  const [response] = (await once(asked, "response")) as [IncomingMessage];
  return response;
}

test("a call reaches the service with its credential, and neither learns the other's secrets", async () => {
  const response = await ask(`${LIST}?a=1`, {
    headers: { Cookie: "mine=1", Host: "elsewhere", "X-Own": "2" },
    body: "{}",
  });
  const { method, url, given, body } = JSON.parse(await text(response));
  expect([method, url, body]).toEqual(["POST", `${LIST}?a=1`, "{}"]);
  // The bridge's secret, which `ask` sent, has given way to the account's credential.
  expect(given).toMatchObject({ authorization: "Bearer credential", "x-own": "2" });
  expect(given.cookie).toBeUndefined();
  expect(given.host).not.toBe("elsewhere");
  expect(response.headers).toMatchObject({ "x-own": "1" });
  expect(response.headers["set-cookie"]).toBeUndefined();
});

test("only the command is let through, and only to what it needs", async () => {
  const { token } = announced();
  // A last character that surely differs gives a wrong secret of the right length.
  const last = token.endsWith("0") ? "1" : "0";
  const blob = `/blobs/${"a".repeat(64)}`;
  // The caller is checked before the path, so the 401 cases use a good path and the 404 cases a
  // good secret. The browser's headers count by being there: even `null` and `none` are refused.
  // The paths fail for a missing `Service`, for capitals, for dots, which `request` sends as
  // written, and for a place that is not listed.
  const cases: [number, string, Asked][] = [
    [401, LIST, { headers: { Authorization: undefined } }],
    [401, LIST, { headers: { Authorization: `Bearer ${token.slice(0, -1)}${last}` } }],
    [401, LIST, { headers: { Authorization: `Bearer ${token}0` } }],
    [401, LIST, { headers: { Origin: "null" } }],
    [401, LIST, { headers: { "Sec-Fetch-Site": "none" } }],
    [404, LIST, { method: "PATCH" }],
    [404, "/quarn.v1.Queue/ListQueue", {}],
    [404, blob.toUpperCase(), { method: "GET" }],
    [404, "/camera/../simulation", { method: "GET" }],
    [404, "/simulation", {}],
    [200, blob, { method: "GET" }],
    [200, "/camera/x1-carbon/1", { method: "GET" }],
  ];
  for (const [status, path, asked] of cases) {
    const response = await ask(path, asked);
    response.resume();
    // The path and the request stand on both sides so that a failure shows which case it was.
    expect([path, asked, response.statusCode]).toEqual([path, asked, status]);
  }
  const before = announced();
  desk.record = { ...desk.record, account: false };
  // The bridge still runs and its file is still there, but `isOurs` looks at the settings for each
  // request.
  expect((await ask(LIST)).statusCode).toBe(401);
  // This start ends the old bridge, removes its file and opens nothing; the next one makes a new
  // secret.
  await startClientApi();
  expect(existsSync(file())).toBe(false);
  desk.record = { ...desk.record, account: true };
  await startClientApi();
  expect(announced().token).not.toBe(before.token);
  // The mask drops the file's type and leaves the permissions: reading and writing for the owner
  // alone.
  expect(statSync(file()).mode & 0o777).toBe(0o600);
});

test("a start removes what a run that was cut short left behind", async () => {
  stopClientApi();
  writeFileSync(file(), "{}");
  desk.record = { ...desk.record, account: false };
  // No bridge is open at this point; the stop at the head of a start removes the file all the
  // same.
  await startClientApi();
  expect(existsSync(file())).toBe(false);
});

test("starts that overlap leave one service, which the file names", async () => {
  // A start runs at once up to its first wait, so the second closes the first one's server before
  // it is announced. The first then finds that `open` is no longer its own and writes nothing.
  await Promise.all([startClientApi(), startClientApi()]);
  expect((await ask(LIST)).statusCode).toBe(200);
  const starting = startClientApi();
  // This comes while the start still waits to listen. Whichever way that start ends, it must leave
  // no file.
  stopClientApi();
  await starting.catch(() => {});
  expect(existsSync(file())).toBe(false);
});

test("a broken file never looks whole, and a command that leaves ends its call", async () => {
  answer = (_request, response) => {
    response.write("half");
    // The pause lets the headers and first bytes through. Were the service gone before them,
    // `forward` would answer 502 instead of a 200 that breaks off.
    setTimeout(() => response.destroy(), 20);
  };
  const half = await ask(`/blobs/${"a".repeat(64)}`, { method: "GET" });
  await expect(text(half)).rejects.toThrow("aborted");

  const ended = new Promise((done) => {
    answer = (_request, response) => {
      response.on("close", done);
      response.writeHead(200, { "Content-Type": "application/connect+proto" }).write("first");
    };
  });
  const stream = await ask("/quarn.v1.WatchService/Watch");
  // Leaving closes the bridge's response, which aborts `gone` and with it the request to the
  // service. Without that link `done` would not be called and the test would run out of time.
  stream.destroy();
  await ended;
});

test("a service that is away is named in the protocol's own form", async () => {
  await new Promise((closed) => service.close(closed));
  // The settings still name the closed port. For a call `forward` turns the failure into the JSON
  // below; for a blob it would be plain text with 502.
  const response = await ask(LIST);
  expect([response.statusCode, JSON.parse(await text(response))]).toEqual([
    503,
    {
      code: "unavailable",
      message: "The account server cannot be reached from this computer (connection refused)",
    },
  ]);
});
