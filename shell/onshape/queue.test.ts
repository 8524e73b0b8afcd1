/*
 * Checks the order, the pauses and the holds of the queue, and the words and keys by which
 * requests are grouped. Fake time begins at `START`, and `queueTo` notes each request that is
 * really sent with its distance from there, so tests can name exact moments. A request and the
 * timers have to run side by side, because a pause or an answer ends only when the fake time moves
 * on.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createQueue } from "./queue";
import { endpointOf, whatFor } from "./request-words";
import type { OnshapeAnswer, OnshapeRequest } from "./requests";

const START = Date.parse("2026-01-01T00:00:00Z");
const ID = "0123456789abcdef01234567";

beforeEach(() => {
  vi.useFakeTimers({ now: START });
  return () => vi.useRealTimers();
});

const asking = (path: string, background = false): OnshapeRequest => ({
  method: "GET",
  path: `/api/v6/${path}`,
  headers: {},
  background,
});
const answer = (headers: Record<string, string> = {}): OnshapeAnswer => ({
  status: 200,
  contentType: "application/json",
  headers,
  body: new Uint8Array(),
  url: "",
});

/** A queue to an Onshape that takes 100 ms for each answer, and what was sent when. */
function queueTo(reply: (path: string) => OnshapeAnswer) {
  const sent: [path: string, at: number][] = [];
  const queue = createQueue(async ({ path }) => {
    // Noted before the 100 ms pass, so this is the start of the sending, not its end.
    sent.push([path.replace("/api/v6/", ""), Date.now() - START]);
    await new Promise((done) => setTimeout(done, 100));
    return reply(path);
  });
  return { queue, sent };
}

test("what is looked at goes first, then pictures, then what is loaded ahead, each after a pause", async () => {
  const { queue, sent } = queueTo((path) => {
    if (path.endsWith("documents")) throw new Error("no network");
    return answer();
  });
  // The failure is caught right here, since it happens while the timers run, before anything
  // awaits this promise.
  const first = queue.request(asking("documents")).catch((error) => error.message);
  const others = [
    asking("thumbnails/ahead", true),
    asking("parts/ahead", true),
    asking("thumbnails/a"),
    asking("parts/a?x=1"),
    asking("parts/b"),
  ].map(queue.request);
  // "documents" is missing because an idle queue takes its first request at once.
  // "thumbnails/ahead" is a picture, but loading ahead outweighs that, so it shares the last rank
  // with "parts/ahead" and they keep the order in which they were asked.
  expect(queue.state().waiting.map(({ path }) => path)).toEqual(
    ["parts/a", "parts/b", "thumbnails/a", "thumbnails/ahead", "parts/ahead"].map(
      (path) => `/api/v6/${path}`,
    ),
  );
  await vi.runAllTimersAsync();
  expect(await first).toBe("no network");
  await Promise.all(others);
  // Each step is 100 ms for the answer and 500 ms of pause. The request that fails is followed by
  // the same pause.
  expect(sent).toEqual([
    ["documents", 0],
    ["parts/a?x=1", 600],
    ["parts/b", 1200],
    ["thumbnails/a", 1800],
    ["thumbnails/ahead", 2400],
    ["parts/ahead", 3000],
  ]);
  const { done, burst, now } = queue.state();
  // The newest comes first in `done`, so the last one is the request that failed. Its status
  // stayed 0 because no answer came.
  expect([burst, now, done.at(-1)?.status]).toEqual([{ done: 6, total: 6 }, undefined, 0]);

  // The queue was empty, so a new burst is counted from 0. Of the 46 requests so far, only the
  // latest 40 are kept.
  for (let i = 0; i < 40; i++) queue.request(asking("documents/")).catch(() => {});
  await vi.runAllTimersAsync();
  expect(queue.state().done).toHaveLength(40);
  expect(queue.state().burst.total).toBe(40);
});

// The date loses its 100 ms when it is written out and means 30 s after the start. The answer
// comes at 100 ms, which leaves 29.9 s, rounded up to 30.
test.each([
  ["seconds", "7", 7],
  ["a date", new Date(START + 30_100).toUTCString(), 30],
])("Onshape is left alone as long as it asked for in %s", async (_how, value, seconds) => {
  let wait: Record<string, string> = { "Retry-After": value };
  const { queue, sent } = queueTo(() => answer(wait));
  const elements = (document: string) => asking(`documents/d/${document}/w/${document}/elements`);
  const ask = async (request: OnshapeRequest) => {
    const asked = queue.request(request);
    await vi.runAllTimersAsync();
    return asked;
  };
  await ask(elements("a"));
  const from = Date.now();
  const held = await ask(elements("b"));
  // No time passes: the queue answers by itself, without the pause or the 100 ms. Document "b" is
  // held because of "a", since the hold is for the kind of request.
  expect([held.status, held.headers, Date.now() - from]).toEqual([
    429,
    { "retry-after": String(seconds) },
    0,
  ]);
  expect(queue.state().held).toEqual([{ what: "A document's tabs", until: expect.any(Number) }]);
  // `sent` stays 0 for a request that never went out.
  expect(queue.state().done[0]).toMatchObject({ sent: 0, status: 429 });
  wait = {};
  expect((await ask(asking("documents"))).status).toBe(200);
  // Only the time of day jumps here. That is enough, because the hold ends when either of its two
  // clocks has run out.
  vi.setSystemTime(from + seconds * 1000);
  expect((await ask(elements("b"))).status).toBe(200);
  expect(queue.state().held).toEqual([]);
  // Sent were "a", the list of documents and the second try for "b"; the refused one is not among
  // them.
  expect(sent).toHaveLength(3);
});

test("a clock that is set back has nothing wait for longer", async () => {
  const { queue, sent } = queueTo(() => answer({ "Retry-After": "7" }));
  await Promise.all([queue.request(asking("documents")), vi.runAllTimersAsync()]);
  // By the time of day the hold would now last another hour and 7 s. The clock that cannot be set
  // still ends it after 7 s, and the smaller remainder counts.
  vi.setSystemTime(START - 3_600_000);
  await vi.advanceTimersByTimeAsync(7000);
  await Promise.all([queue.request(asking("documents")), vi.runAllTimersAsync()]);
  expect(sent).toHaveLength(2);
});

test("requests of a kind share their words and their hold", () => {
  // Paths come with and without a version or a query and get their words either way. One without
  // words of its own shows its path, as "/webhooks" does.
  const words = {
    [`/api/v6/parts/d/${ID}/w/${ID}/e/${ID}/partid/JHD/shadedviews`]: "A part's picture",
    [`/api/thumbnails/d/${ID}?t=1`]: "A picture",
    [`/api/v10/partstudios/d/${ID}/w/${ID}/e/${ID}/stl`]: "A part, exported to print",
    [`/api/assemblies/d/${ID}/w/${ID}/e/${ID}/bom`]: "An assembly's parts list",
    [`/api/documents/d/${ID}/versions/${ID}`]: "A version",
    [`/api/documents/d/${ID}/versions`]: "A document's versions",
    [`/api/v6/documents/d/${ID}/w/${ID}/elements`]: "A document's tabs",
    [`/api/documents/${ID}`]: "A document",
    "/api/v6/documents?limit=20": "Documents",
    "/api/v6/webhooks": "/webhooks",
  };
  for (const [path, what] of Object.entries(words)) expect(whatFor("GET", path)).toBe(what);
  expect(whatFor("POST", "/api/documents")).toBe("Documents (POST)");
  // The version and the query are dropped and each id becomes `*`, so one hold covers the same
  // question about every document.
  expect(endpointOf("GET", `/api/v6/documents/d/${ID}/w/${ID}/elements?x=1`)).toBe(
    "GET /api/documents/d/*/w/*/elements",
  );
});
