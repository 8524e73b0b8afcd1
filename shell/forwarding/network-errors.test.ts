/*
 * Checks the error answers that stand in for the server's own: which text, code and mendable mark
 * a caller gets for a foreign answer or a failed fetch. The network state, the hosting setting and
 * the host's last words are mocked through one shared object, so a test that changes it sets it
 * back before it expects anything. Most cases read the JSON form; the last one takes apart the
 * binary frame that streams get.
 */
import { expect, test, vi } from "vitest";
import { ACCOUNT, described, failed, STANDALONE } from "./network-errors";

const system = vi.hoisted(() => ({ isOnline: true, hosting: false }));

vi.mock("electron", () => ({ net: { isOnline: () => system.isOnline } }));
vi.mock("../config", () => ({ config: () => ({}), isHost: () => system.hosting }));
vi.mock("../server/host", () => ({ hostTrouble: () => "Its program ended: no disk." }));

const caller = { type: "application/proto", hop: STANDALONE };

/**
 * Reads the body, so it works once for each answer. The third value is null when the header is
 * missing, which means that trying again is not said to help.
 */
async function told(answer: Response) {
  const { code, message } = await answer.json();
  return [code, message, answer.headers.get("X-Quarn-Mendable")];
}

/**
 * An HTML answer such as a proxy gives. Headers of the same spelling replace the default type, so
 * an empty Content-Type yields "no type" in the message.
 */
const foreign = (status: number, headers: Record<string, string> = {}) =>
  new Response("<html>", { status, headers: { "Content-Type": "text/html", ...headers } });

test.each([
  [401, {}, "unauthenticated", "The quarn server refused this computer's token (401)", null],
  [403, {}, "permission_denied", "The quarn server refused this computer's token (403)", null],
  [
    500,
    { "Content-Length": "6" },
    "unavailable",
    "The quarn server answered 500 with something that is not quarn's answer (text/html, 6 bytes)",
    null,
  ],
  [
    502,
    { "Content-Type": "" },
    "unavailable",
    "The quarn server answered 502 with something that is not quarn's answer (no type, size not given)",
    "1",
  ],
  [
    520,
    { "CF-Ray": "1" },
    "unavailable",
    "The proxy between quarn and the account server (Cloudflare) answered 520",
    "1",
  ],
  [
    524,
    { Server: "Cloudflare" },
    "unavailable",
    "The proxy between quarn and the account server (Cloudflare) gave up: the account server took more than 100 seconds to answer (524)",
    "1",
  ],
])("a foreign %i becomes an error that says who answered", async (status, headers, ...expected) => {
  const answer = described(foreign(status, headers), caller);
  // The caller sees 503 whatever the foreign status was; the original number survives only in the
  // message.
  expect(answer.status).toBe(503);
  expect(answer.headers.get("X-Quarn-Frayed")).toBeTruthy();
  expect(await told(answer)).toEqual(expected);
});

test("the server's own refusals and everything below 500 pass unchanged", () => {
  // The first two pass because of their protocol type, the third because 404 is neither a refusal
  // nor 500 and above. toBe asks for the same object, not a copy.
  for (const answer of [
    foreign(401, { "Content-Type": "application/json" }),
    foreign(500, { "Content-Type": "application/proto" }),
    foreign(404),
  ])
    expect(described(answer, caller)).toBe(answer);
});

/**
 * Has the shape of a failed fetch in Node: a general TypeError whose cause carries the code.
 */
const fetchFailed = (code: string, message = code) =>
  new TypeError("fetch failed", { cause: Object.assign(new Error(message), { code }) });

test.each([
  [fetchFailed("ECONNREFUSED"), "(connection refused)", null],
  [fetchFailed("UND_ERR_SOCKET", "other side closed"), "(the connection dropped)", "1"],
  [fetchFailed("UND_ERR_CONNECT_TIMEOUT"), "(timed out)", "1"],
  [fetchFailed("ENETUNREACH"), "(this computer is offline)", "1"],
  [fetchFailed("ENOTFOUND"), "(no such host)", null],
  [fetchFailed("CERT_HAS_EXPIRED", "certificate has expired"), "(certificate has expired)", null],
])("%# a network failure says what went wrong", async (failure, why, mendable) => {
  // The hop given is the account server, but a network failure is told with the caller's hop,
  // hence "The quarn server".
  expect(await told(failed(failure, ACCOUNT, caller))).toEqual([
    "unavailable",
    `The quarn server cannot be reached from this computer ${why}`,
    mendable,
  ]);
});

test("this computer's own server says itself why it does not run", async () => {
  system.hosting = true;
  // Only a refused connection brings in the host's own explanation; a dropped one shows that a
  // program was listening.
  const refused = await told(failed(fetchFailed("ECONNREFUSED"), STANDALONE, caller));
  const dropped = await told(failed(fetchFailed("ECONNRESET"), STANDALONE, caller));
  system.hosting = false;
  expect(refused[1]).toBe(
    "The quarn server does not run on this computer. Its program ended: no disk.",
  );
  expect(dropped[1]).toContain("dropped");
});

test("a name that nobody knows is no wrong name without a network", async () => {
  system.isOnline = false;
  const [, why, mendable] = await told(failed(fetchFailed("ENOTFOUND"), ACCOUNT, caller));
  system.isOnline = true;
  expect([why, mendable]).toEqual([expect.stringContaining("(this computer is offline)"), "1"]);
});

test("a stream gets a well-formed stream that ends with the error", async () => {
  const type = "application/connect+proto";
  // The umlaut and the ß take two bytes each in UTF-8, so a length counted in characters would be
  // too small. No network is to blame here, so the message names the given hop.
  const answer = failed(new Error("größer als gedacht"), ACCOUNT, { type, hop: STANDALONE });
  expect(answer.status).toBe(200);
  expect(answer.headers.get("Content-Type")).toBe(type);
  const frame = Buffer.from(await answer.arrayBuffer());
  // The frame starts with the flag 2, which marks the end of the stream, then four bytes of
  // length, highest first. The 5 bytes of this head are not counted in that length.
  expect(frame[0]).toBe(2);
  expect(frame.readUInt32BE(1)).toBe(frame.length - 5);
  expect(JSON.parse(frame.subarray(5).toString())).toEqual({
    error: {
      code: "unavailable",
      message: "The account server failed to pass the call on: größer als gedacht",
    },
  });
});
