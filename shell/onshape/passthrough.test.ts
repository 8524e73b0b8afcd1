/*
 * Sends real HTTP requests to a running passthrough and compares what it refuses, what it passes
 * on and what it tells of the login. One server is opened for the whole file: `forwarded` collects
 * the requests that got through, and they are answered with the same 429. `login` is the state
 * that the server reads, and `logins` tells it to look again, so a test has to change the first
 * before it tells the second. The last test needs no server and looks at `keepPlace` alone.
 */
import { request as ask } from "node:http";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { OnshapeLogin } from "../../bridge/records";
import { Listeners } from "../listeners";
import { keepPlace } from "./agent-files";
import { startPassthrough } from "./passthrough";
import type { OnshapeAnswer, OnshapeRequest } from "./requests";

vi.mock("electron", () => ({}));

const logins = new Listeners<[OnshapeLogin]>();
let login: OnshapeLogin = { state: "signed-in", name: "Ida", ended: false, kept: false };
const forwarded: OnshapeRequest[] = [];
/**
 * A status other than 200 with a header of its own shows that the answer reaches the agent as it
 * is.
 */
const answer: OnshapeAnswer = {
  status: 429,
  contentType: "text/plain",
  headers: { "retry-after": "7" },
  body: Buffer.from("later"),
  url: "",
};

let open: Awaited<ReturnType<typeof startPassthrough>>;
beforeAll(async () => {
  open = await startPassthrough({
    async request(request) {
      forwarded.push(request);
      return answer;
    },
    login: () => login,
    onLogin: (hear) => logins.add(hear),
    answered: () => {},
  });
});
afterAll(() => {
  open.server.close();
});

interface Asked {
  method?: string;
  headers?: Record<string, string>;
  body?: Buffer;
}

function from(path: string, { method = "GET", headers, body }: Asked = {}) {
  return new Promise<{ status?: number; headers: object; text: string }>((resolve, reject) => {
    const secret = { "x-quarn-secret": open.secret };
    // The headers of a test come last, so they can replace the right secret.
    const sent = ask(open.url + path, { method, headers: { ...secret, ...headers } }, (given) => {
      let text = "";
      given.on("data", (part) => {
        text += part;
      });
      given.on("end", () => resolve({ status: given.statusCode, headers: given.headers, text }));
    });
    sent.on("error", reject).end(body);
  });
}

test("only the agent gets through, with a body of at most a megabyte", async () => {
  // Each entry breaks one rule. The last two carry the right secret and are refused for their
  // origin, or for a host name that differs from the address the server gave out.
  const strangers: Record<string, string>[] = [
    { "x-quarn-secret": "0".repeat(64) },
    { "x-quarn-secret": "" },
    { Origin: "https://example.com" },
    { Host: open.url.replace("http://127.0.0.1", "localhost") },
  ];
  for (const headers of strangers) {
    expect(await from("/api/documents", { headers })).toMatchObject({
      status: 403,
      text: '{"error":"only the agent quarn started may ask"}',
    });
  }
  expect((await from("/documents")).status).toBe(404);
  // One byte more than the limit: 1,048,577 against 1,048,576.
  const large = { method: "POST", body: Buffer.alloc(2 ** 20 + 1) };
  expect(await from("/api/documents", large)).toMatchObject({
    status: 502,
    text: '{"error":"the request is too large"}',
  });
  // None of the refusals above may have reached Onshape.
  expect(forwarded).toEqual([]);

  // The cookie is to be left behind, and the background header to arrive as a flag instead of a
  // header.
  const headers = { Accept: "a/b", "Content-Type": "c/d", "x-quarn-background": "1", Cookie: "e" };
  const body = Buffer.from("{}");
  expect(await from("/api/v6/x?y=%20", { method: "POST", headers, body })).toMatchObject({
    status: 429,
    headers: { "retry-after": "7", "content-type": "text/plain" },
    text: "later",
  });
  expect(forwarded).toEqual([
    {
      method: "POST",
      path: "/api/v6/x?y=%20",
      headers: { Accept: "a/b", "Content-Type": "c/d" },
      body,
      background: true,
    },
  ]);
});

test("the agent hears of the login when it changes, or after a while", async () => {
  const now = { signedIn: true, name: "Ida" };
  const status = async (wait: string) => JSON.parse((await from(`/status${wait}`)).text);
  expect(await status("")).toEqual(now);
  expect(await status("?wait=false")).toEqual(now);
  // Only these two are faked, so that the real connections go on working.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const held = status("?wait=true");
  // The timer shows that the server has received the question and holds it. Advancing sooner would
  // move the time before there is a limit to reach.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  vi.advanceTimersByTime(50_000);
  expect(await held).toEqual(now);
  const told = status("?wait=true");
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  // This news changes nothing: the person is still signed in, as `wait` says, so the question
  // stays held. Only the second one releases it.
  logins.tell(login);
  login = { ...login, state: "signed-out" };
  logins.tell(login);
  expect(await told).toEqual({ signedIn: false, name: "" });
  // News that comes before the limit has to clear the timer.
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

test("where the agent keeps its files", () => {
  // The limit is in bytes: 20 × 2^30 = 21474836480.
  const usual = { folder: "/data/onshape", limit: 21474836480 };
  expect(keepPlace("", "/data")).toEqual(usual);
  // Neither part of this setting is taken: the folder goes back to the usual one together with the
  // limit.
  expect(keepPlace('{"dir":"D:\\\\parts","maxGB":0}', "/data")).toEqual(usual);
  // Fractions count: 1.5 × 2^30 = 1610612736.
  expect(keepPlace('{"dir":"/big","maxGB":1.5}', "/data")).toEqual({
    folder: "/big",
    limit: 1610612736,
  });
});
