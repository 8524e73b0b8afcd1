/*
 * Sends requests through the handler that the app registers for its own scheme, on to a real HTTP
 * server on this computer. Electron and the settings are mocked: registering stores the handlers
 * in a shared object, through which the tests then call them as a page would. The server records
 * each request and picks its behaviour by the path, and a map of its open streams shows what it
 * still holds. Settings and records start anew before each test, and the streams of both pages end
 * after it.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { gzipSync } from "node:zlib";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { endRequests } from "./lost-connections";
import { endStreams, handleScheme } from "./scheme";

/**
 * Filled by the mocks below: `handle` takes the latest request handler, and `files` keeps each
 * file handler under the name of its scheme. The handlers exist only after handleScheme has run.
 */
const shell = vi.hoisted(() => ({
  settings: { server: "", token: "", account: false },
  handle: undefined as unknown as (request: Request) => Promise<Response>,
  files: new Map<string, (request: { url: string }, give: (file: object) => void) => void>(),
}));
vi.mock("../config", () => ({ config: () => shell.settings, isHost: () => false }));
vi.mock("electron", () => ({
  app: { getPath: () => "/nowhere", getAppPath: () => "/app" },
  protocol: {
    handle: (_scheme: string, handle: typeof shell.handle) => {
      shell.handle = handle;
    },
    registerFileProtocol: shell.files.set.bind(shell.files),
  },
}));

const FILE = `/blobs/${"a".repeat(64)}`;
/**
 * The streams that the server holds open now, by their X-Name header.
 */
const streaming = new Map<string, ServerResponse>();
const asked: IncomingMessage[] = [];

/** What the server does with a path; a stream stays open until somebody ends it. */
function serve(request: IncomingMessage, response: ServerResponse) {
  asked.push(request);
  const path = request.url ?? "";
  // Looked for first, so any path with "?to=" is redirected, whatever else it contains.
  const location = /\?to=(.*)/.exec(path)?.[1];
  if (location) {
    response.writeHead(302, { location: decodeURIComponent(location) }).end();
  } else if (path.includes("Watch")) {
    const name = String(request.headers["x-name"]);
    streaming.set(name, response);
    // Fires when the other side leaves, which is how a test sees that the end of a stream has
    // reached the server.
    response.once("close", () => streaming.delete(name));
    // The first piece sends the headers along and leaves the body open, so the caller gets its
    // answer while the stream goes on.
    response.writeHead(200, { "content-type": "application/connect+proto" }).write("first");
  } else if (path.includes("Packed")) {
    const headers = { "content-type": "application/proto", "content-encoding": "gzip" };
    response.writeHead(200, headers).end(gzipSync("unpacked"));
  } else if (path.includes("Silent")) {
    // Its connection was lost without a word.
    request.resume();
  } else if (path === "/dropped") {
    // Reads the body to its end without keeping it, so that memory measured in this process is not
    // the server's doing.
    request.resume().once("end", () => response.end());
  } else {
    // Sends the body back as it came. The odd header value lets a test see that pages get another
    // one.
    request.pipe(response.writeHead(200, { "access-control-allow-origin": "nobody" }));
  }
}
const server = createServer(serve);
let address = "";

beforeAll(async () => {
  await once(server.listen(0, "127.0.0.1"), "listening");
  // Port 0 lets the system choose, so the address is known only once the server listens.
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  handleScheme();
});
beforeEach(() => {
  // Emptied in place, since `serve` and the tests share this one array.
  asked.length = 0;
  // The trailing slash is deliberate input: "/upload" must still arrive with a single slash.
  shell.settings = { server: `${address}/`, token: "secret", account: false };
});
afterEach(() => {
  // A stream opened without a page belongs to neither, so a test that opens one has to cancel it
  // itself.
  for (const page of ["window", "panel"]) endStreams(page);
});
afterAll(() => {
  server.close();
  // Requests to "Silent" are left unanswered, and close alone would wait for their connections.
  server.closeAllConnections();
});

/**
 * Node demands `duplex` for a body that is a stream, and the type of RequestInit does not know it,
 * hence the cast.
 */
const ask = (path: string, init?: RequestInit) =>
  shell.handle(new Request(`api://quarn${path}`, { ...init, duplex: "half" } as RequestInit));

/**
 * The protocol content type makes this a call, whose failures come back as protocol errors rather
 * than plain text.
 */
const call = (path: string) =>
  ask(path, { method: "POST", headers: { "Content-Type": "application/proto" }, body: "" });

function watch(name: string, page?: string, signal?: AbortSignal) {
  const headers = new Headers({ "Content-Type": "application/connect+proto", "X-Name": name });
  if (page) headers.set("X-Quarn-Page", page);
  return ask("/quarn.v1.WatchService/Watch", { method: "POST", headers, body: "", signal });
}

const SOON = { interval: 5 };
/**
 * Waits until exactly these streams are open. Only the map's keys are sorted, so the names must be
 * given in alphabetical order.
 */
const open = (...names: string[]) =>
  vi.waitFor(() => expect([...streaming.keys()].sort()).toEqual(names), SOON);

test("a request reaches the server with the token of the settings, its answer any page", async () => {
  const headers = { Authorization: "Bearer mine", Host: "quarn", "Accept-Encoding": "zstd" };
  const answer = await ask("/upload?x=1", { method: "PUT", headers, body: "the bytes" });
  expect(await answer.text()).toBe("the bytes");
  expect(answer.headers.get("Access-Control-Allow-Origin")).toBe("*");
  expect(asked[0]?.url).toBe("/upload?x=1");
  // The page sent a token and a host of its own; both must be replaced on the way.
  expect(asked[0]?.headers).toMatchObject({
    authorization: "Bearer secret",
    host: new URL(address).host,
  });
  // The page's wish for zstd must not be passed on.
  expect(asked[0]?.headers["accept-encoding"]).not.toContain("zstd");
});

test("a large upload passes through without being kept", async () => {
  const MIB = 1024 * 1024;
  const before = process.memoryUsage().arrayBuffers;
  let most = 0;
  async function* large() {
    for (let sent = 0; sent < 256; sent++) {
      // Runs each time another piece is asked for, so it sees how much has piled up by then. The
      // body has 256 pieces of 1 MiB; keeping it whole would pass the limit of 128 MiB.
      most = Math.max(most, process.memoryUsage().arrayBuffers - before);
      yield new Uint8Array(MIB);
    }
  }
  // Node takes an async generator as a body, which its type does not say.
  const body = large() as unknown as BodyInit;
  const answer = await ask("/dropped", { method: "PUT", body });
  expect(answer.status).toBe(200);
  expect(most).toBeLessThan(128 * MIB);
});

test("a packed answer arrives unpacked and says so", async () => {
  const answer = await call("/quarn.v1.QueueService/Packed");
  expect(await answer.text()).toBe("unpacked");
  // With the old encoding a page would try to unpack plain bytes, and the old length counts the
  // packed ones.
  expect(answer.headers.get("Content-Encoding")).toBeNull();
  expect(answer.headers.get("Content-Length")).toBeNull();
});

test("a preflight is answered without the server", async () => {
  const answer = await ask("/quarn.v1.QueueService/ListQueue", { method: "OPTIONS" });
  expect([answer.status, answer.headers.get("Access-Control-Allow-Headers")]).toEqual([204, "*"]);
  expect(asked).toEqual([]);
});

test("a page holds one stream of each path, whatever the other page holds", async () => {
  const first = await watch("first", "window");
  await watch("panel's", "panel");
  const nobodys = await watch("nobody's");
  await open("first", "nobody's", "panel's");

  // Same page and same path as "first", so that one ends, while the panel's stream and the one
  // without a page stay.
  const second = await watch("second", "window");
  await expect(first.text()).rejects.toThrow("the page opened this stream anew");
  await open("nobody's", "panel's", "second");

  endStreams("window");
  await expect(second.text()).rejects.toThrow("the page has gone");
  await open("nobody's", "panel's");
  // Has no page, so endStreams would not reach it after the test.
  await nobodys.body?.cancel();
});

test("fifty reloads leave the server with one stream", async () => {
  for (let reload = 0; reload < 50; reload++) {
    endStreams("window");
    await watch(`reload ${reload}`, "window");
  }
  // Names the last of the streams numbered 0 to 49; one left over from an earlier reload would
  // show up here.
  await open("reload 49");
});

test("the server is told when a page no longer wants a stream", async () => {
  // Two ways to lose interest are tried: the body of an answer is cancelled, and the signal of a
  // request is aborted.
  const cancelled = new AbortController();
  const [unread] = await Promise.all([
    watch("dropped", "window"),
    watch("cancelled", "panel", cancelled.signal),
  ]);
  await open("cancelled", "dropped");
  await unread.body?.cancel();
  cancelled.abort();
  // No names: waits until the server holds no stream at all.
  await open();
});

test.each([
  ["a file may lie elsewhere", "GET", `${FILE}?to=/elsewhere`, false, ""],
  [
    "the account service may not send elsewhere",
    "GET",
    `${FILE}?to=/x`,
    true,
    "Unexpected server redirect.",
  ],
  ["nor may an upload", "PUT", `${FILE}?to=/x`, false, "Unexpected server redirect."],
  ["nor anything else", "GET", "/camera/1?to=/x", false, "Unexpected server redirect."],
  [
    "no user name",
    "GET",
    `${FILE}?to=http://me@127.0.0.1/`,
    false,
    "Invalid file download address.",
  ],
  [
    "no other scheme",
    "GET",
    `${FILE}?to=file:///etc/passwd`,
    false,
    "Invalid file download address.",
  ],
])("redirects: %s", async (_, method, path, account, refusal) => {
  const { serverFetch } = await import("./server-fetch");
  // Lasts for this case only, since the settings are replaced before each test.
  shell.settings.account = account;
  const answer = serverFetch(path, { method });
  if (refusal) return expect(answer).rejects.toThrow(refusal);
  expect((await answer).status).toBe(200);
  // Two requests arrive, and only the first carries the token: it must not follow the file to
  // where it lies.
  expect(asked.map(({ headers }) => headers.authorization)).toEqual(["Bearer secret", undefined]);
});

test("pages are given what they were built to, and no other file", () => {
  const given = (path: string) => {
    // A fresh mock for each path, so an answer to an earlier path cannot be taken for this one's.
    const give = vi.fn();
    shell.files.get("pages")?.({ url: `pages://quarn/${path}` }, give);
    return give.mock.lastCall?.[0];
  };
  // The part after "#" does not belong to the file's name.
  expect(given("index.html#panel")).toEqual({ path: join("/app/build/pages/index.html") });
  expect(given("assets/a.svelte-B_1-.js")).toEqual({
    path: join("/app/build/pages/assets/a.svelte-B_1-.js"),
  });
  // Steps upward are tried plain, percent-encoded and with backslashes, beside an empty path and
  // an encoded zero byte.
  for (const path of [
    "",
    "assets/..",
    "../shell/main.cjs",
    "assets/%2e%2e/%2e%2e/shell/main.cjs",
    "assets/a%2f..%2f..%2f..%2fshell%2fmain.cjs",
    "assets/a\\..\\..\\..\\shell\\main.cjs",
    "assets/a.js%00",
  ])
    expect(given(path), path).toEqual({ error: -6 });
});

test("without a server a call gets a protocol error, anything else a plain one", async () => {
  shell.settings = { server: "", token: "", account: false };
  const refused = await call("/quarn.v1.QueueService/ListQueue");
  expect([refused.status, await refused.json()]).toEqual([
    503,
    {
      code: "unavailable",
      message: "The quarn server failed to pass the call on: quarn is not connected to a server",
    },
  ]);
  // An image request has no protocol client behind it, so it gets the bare sentence and 502
  // instead of 503 with JSON.
  const picture = await ask("/camera/1?t=1");
  expect([picture.status, await picture.text()]).toEqual([
    502,
    "quarn is not connected to a server",
  ]);
});

test("a server that is gone is named, and a lost connection may be tried again", async () => {
  // Takes the connection and destroys it at the first request, which the caller sees as dropped.
  const gone = createServer((request) => request.socket.destroy());
  await once(gone.listen(0, "127.0.0.1"), "listening");
  shell.settings.server = `http://127.0.0.1:${(gone.address() as AddressInfo).port}`;
  const dropped = await call("/quarn.v1.QueueService/ListQueue");
  expect(dropped.headers.get("X-Quarn-Mendable")).toBe("1");
  expect((await dropped.json()).message).toContain("(the connection dropped)");

  // Only after the server has closed does its port refuse, so the same address now gives the other
  // kind of failure.
  await new Promise((closed) => gone.close(closed));
  const refused = await call("/quarn.v1.QueueService/ListQueue");
  expect(refused.headers.get("X-Quarn-Mendable")).toBeNull();
  expect((await refused.json()).message).toBe(
    "The quarn server cannot be reached from this computer (connection refused)",
  );
  const picture = await ask("/camera/1?t=1");
  expect(await picture.text()).toBe(
    "The quarn server cannot be reached from this computer (connection refused)",
  );
});

test("a lost connection ends its call after a while, and at once when the computer wakes up", async () => {
  const silent = () => call("/quarn.v1.QueueService/Silent");
  const said = async (answer: Promise<Response>) => {
    const { headers, status } = await answer;
    return [status, headers.get("X-Quarn-Mendable"), (await (await answer).json()).message];
  };
  const words = (why: string) => `The quarn server cannot be reached from this computer (${why})`;
  // Must come before the requests, which set their time limits as they start. Only timeouts are
  // faked, so the traffic with the server stays real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const late = silent();
    const picture = ask("/camera/Silent?t=1");
    // A large file may be on its way for longer than anything else.
    const sent = vi.fn();
    ask("/upload/Silent", { method: "PUT", body: "the bytes" }).then(sent);
    // The camera request has given up by now, at 30 seconds. The call still waits at 120 and has
    // ended by 130, when the upload is still on its way.
    await vi.advanceTimersByTimeAsync(30_000);
    expect(await (await picture).text()).toBe(words("timed out"));
    const answered = vi.fn();
    late.then(answered);
    // As long as a page waits.
    await vi.advanceTimersByTimeAsync(90_000);
    expect(answered).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(10_000);
    expect(await said(late)).toEqual([503, "1", words("timed out")]);
    expect(sent).not.toHaveBeenCalled();
  } finally {
    vi.useRealTimers();
  }
  const stream = await watch("before", "window");
  const lost = silent();
  await open("before");
  // The HTTP client would not hear of it any more.
  setFlagsFromString("--expose-gc");
  // The flag works only for contexts made after it was set, so the collector is fetched from a new
  // one. Whatever nothing holds any more is gone before the connections end.
  runInNewContext("gc")();
  // Stands for the wake-up: it must end both the call without an answer and the stream that has
  // already begun.
  endRequests();
  expect(await said(lost)).toEqual([503, "1", words("the connection dropped")]);
  await expect(stream.text()).rejects.toThrow(words("the connection dropped"));
  // The server, too, must have seen its stream close.
  await open();
});
