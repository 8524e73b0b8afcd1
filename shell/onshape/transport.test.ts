/*
 * Tests the transport, the reading of session info and the dating of login cookies against a
 * mocked Electron. Each mocked net.request is recorded in sent, and a test plays the server by
 * emitting events on it. Timers are faked, so waiting and expiry dates are exact.
 */
import { EventEmitter } from "node:events";
import type { Session } from "electron";
import { beforeEach, expect, test, vi } from "vitest";
import { looksSignedOut, readSessionInfo } from "./answers";
import type { OnshapeAnswer } from "./requests";
import { onshapeSession } from "./session";
import { createTransport } from "./transport";

const SITE = "https://cad.onshape.com";

/**
 * An event emitter is enough, since send talks to Electron's request through events. Its abort
 * emits "abort", which is what makes the time limit reject.
 */
class Sent extends EventEmitter {
  followRedirect = vi.fn();
  abort = () => this.emit("abort");
  end = vi.fn();
  constructor(readonly options: Record<string, unknown>) {
    super();
  }
  /**
   * Emits everything in one go. That works because send attaches its data and end listeners within
   * the response event.
   */
  respond(statusCode: number, headers: object, body: string) {
    const response = Object.assign(new EventEmitter(), { statusCode, headers });
    this.emit("response", response);
    response.emit("data", Buffer.from(body));
    response.emit("end");
  }
}

/**
 * The mocked session and the one given to createTransport share these cookies, so a spy on get
 * reaches both.
 */
const cookies = Object.assign(new EventEmitter(), {
  get: async (): Promise<object[]> => [],
  set: vi.fn(async (_cookie: object) => {}),
});
let sent: Sent[] = [];
// Vitest moves this call above the imports, so the factory may use Sent, sent and cookies only
// inside functions that run later.
vi.mock("electron", () => ({
  net: {
    request(options: Record<string, unknown>) {
      const request = new Sent(options);
      sent.push(request);
      return request;
    },
  },
  session: {
    fromPartition: () => ({
      cookies,
      setPermissionRequestHandler: () => {},
      setPermissionCheckHandler: () => {},
    }),
  },
}));

beforeEach(() => {
  sent = [];
  // Starting at zero makes the expiry date below a plain number of seconds.
  vi.useFakeTimers({ now: 0 });
  return () => vi.useRealTimers();
});

const ask = createTransport({ cookies } as unknown as Session);

async function asking(method: string) {
  const headers = { Accept: "a/b" };
  const answer = ask({
    method,
    path: "/api/x",
    headers,
    body: Buffer.from("{}"),
    background: false,
  });
  // Marks a rejection as handled, because the time limit strikes before its test awaits the
  // answer. The promise returned still rejects.
  answer.catch(() => {});
  // Lets the reading of cookies finish; for a POST, net.request is called only after it.
  await vi.advanceTimersByTimeAsync(0);
  return { answer, request: sent[0] as Sent };
}

test("a read follows redirects and tells where it arrived", async () => {
  const { answer, request } = await asking("GET");
  expect(request.options.headers).toEqual({ Accept: "a/b" });
  request.emit("redirect", 302, "GET", `${SITE}/signin?x`, {});
  expect(request.followRedirect).toHaveBeenCalled();
  // Header names are lowercased, etag is dropped, and the content type falls back because none was
  // sent.
  request.respond(200, { "X-Rate-Limit": "5", "retry-after": "7", etag: "1" }, "hello");
  expect(await answer).toEqual({
    status: 200,
    contentType: "application/octet-stream",
    headers: { "x-rate-limit": "5", "retry-after": "7" },
    body: Buffer.from("hello"),
    url: `${SITE}/signin?x`,
  });
  expect(looksSignedOut(await answer)).toBe(true);
});

test("a change proves that it comes from the site, and takes a redirect as its answer", async () => {
  // The order of TOKEN_COOKIES decides, not that of the cookies: xsrf comes before csrf-token, and
  // "a%3D" is decoded to "a=".
  vi.spyOn(cookies, "get").mockResolvedValue([
    { name: "csrf-token", value: "no" },
    { name: "xsrf", value: "a%3D" },
  ]);
  const { answer, request } = await asking("POST");
  expect(request.options.headers).toEqual({
    Accept: "a/b",
    Origin: SITE,
    Referer: `${SITE}/documents`,
    "X-XSRF-TOKEN": "a=",
  });
  expect(request.end).toHaveBeenCalledWith(Buffer.from("{}"));
  request.emit("redirect", 303, "GET", `${SITE}/signin`, { "content-type": ["a/b"] });
  // The address stays the one asked for, since the redirect was not followed.
  expect(await answer).toMatchObject({ status: 303, contentType: "a/b", url: `${SITE}/api/x` });
  expect(request.followRedirect).not.toHaveBeenCalled();
});

test("a request is given up after three minutes", async () => {
  const { answer } = await asking("GET");
  await vi.advanceTimersByTimeAsync(180_000);
  await expect(answer).rejects.toThrow("too long");
});

test("who is signed in, as Onshape tells it", () => {
  // Text goes into the body as it is, so a case can send broken JSON; other values are serialised.
  const info = (status: number, value: unknown, more: Partial<OnshapeAnswer> = {}) =>
    readSessionInfo({
      status,
      contentType: "application/json",
      headers: {},
      body: Buffer.from(typeof value === "string" ? value : JSON.stringify(value)),
      url: `${SITE}/api/users/sessioninfo`,
      ...more,
    });
  const nobody = { signedIn: false, name: "" };
  const known = { isGuest: false, firstName: "Ida", lastName: "", email: "i@x" };
  // The full name comes first, then the first and last names, then the email address.
  expect(info(200, { ...known, name: "I. Holm" })).toEqual({ signedIn: true, name: "I. Holm" });
  expect(info(200, known)).toEqual({ signedIn: true, name: "Ida" });
  expect(info(200, { isGuest: false, email: "i@x" })).toEqual({ signedIn: true, name: "i@x" });
  for (const answer of [info(200, {}), info(204, ""), info(401, ""), info(403, "")])
    expect(answer).toEqual(nobody);
  expect(info(200, "<p>", { contentType: "text/html; charset=utf-8" })).toEqual(nobody);
  // These answers do not settle who is signed in, so the result is undefined rather than nobody.
  for (const answer of [info(500, known), info(200, "{"), info(429, "", { url: "" })])
    expect(answer).toBeUndefined();
});

test("cookies of Onshape's login get a date, and stay with their host", async () => {
  const cookie = { name: "login", value: "1", path: "/a", secure: true, httpOnly: true };
  const own = { ...cookie, session: true, hostOnly: true, domain: "cad.onshape.com" };
  const shared = { ...own, hostOnly: false, domain: ".onshape.com" };
  vi.spyOn(cookies, "get").mockResolvedValue([own]);
  onshapeSession();
  // Lets the cookies that were there before the listener be read and set.
  await vi.advanceTimersByTimeAsync(0);
  // Only the first may lead to a set. The others are a removed cookie, one that has a date
  // already, and a host that merely ends in the same letters without the dot.
  for (const [changed, removed] of [
    [shared, false],
    [own, true],
    [{ ...own, session: false }, false],
    [{ ...own, domain: "notonshape.com" }, false],
  ] as const)
    cookies.emit("changed", {}, changed, "inserted", removed);
  // Thirty days are 2,592,000 seconds. A cookie bound to its host gets no domain, as naming one
  // would open it to subdomains.
  const until = { ...cookie, expirationDate: 30 * 24 * 60 * 60 };
  expect(cookies.set.mock.calls.map(([set]) => set)).toEqual([
    { ...until, url: "https://cad.onshape.com/a" },
    { ...until, url: "https://onshape.com/a", domain: ".onshape.com" },
  ]);
});
