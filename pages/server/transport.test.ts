// @vitest-environment jsdom
import { Code, ConnectError } from "@connectrpc/connect";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  BedService,
  QueueService,
  SettingsService,
  StillWorkingSchema,
  type TelemetryEvent,
} from "../../protocol";
import { analytics } from "../data/analytics.svelte";
import { serve } from "./fake-server";
import { startTelemetry } from "./telemetry";
import { beds, blobBytes, queue, settings } from "./transport";

/**
 * Both headers are needed for another try: a later test sends the first alone, and the call fails
 * at once.
 */
const mendable = { "X-Quarn-Frayed": "server", "X-Quarn-Mendable": "1" };
const unavailable = (metadata: HeadersInit = {}) =>
  new ConnectError("Server gone", Code.Unavailable, metadata);
/**
 * Has the same code as the other failure and is told apart by the `StillWorkingSchema` detail it
 * carries.
 */
const stillWorking = () =>
  new ConnectError("at it", Code.Unavailable, {}, [{ desc: StillWorkingSchema, value: {} }]);

/** Settles a call, or gives its error. */
const outcome = (call: Promise<unknown>) => call.catch((error) => error);

beforeEach(() => {
  // The clock starts at 0, so the times that `enqueuing` collects are seconds since the test
  // began.
  vi.useFakeTimers({ now: 0 });
  vi.stubGlobal("quarn", { unsaved() {} });
});
afterEach(() => {
  vi.useRealTimers();
});

/** Serves `enqueue` by giving each try to `answer`, and tells when the tries came and with which ids. */
function enqueuing(answer: (attempt: number) => void) {
  const tries: number[] = [];
  const ids = new Set<string>();
  serve((router) =>
    router.service(QueueService, {
      enqueue({ requestId }) {
        tries.push(Date.now() / 1000);
        ids.add(requestId);
        answer(tries.length);
        return {};
      },
    }),
  );
  return { tries, ids };
}

test("a request with an id is followed while it fails on the way, with one id", async () => {
  const { tries, ids } = enqueuing(() => {
    throw unavailable(mendable);
  });
  const request = { bedIds: ["a"] };
  // Caught before the clock moves: the call fails while the timers advance, and nobody would be
  // handling the rejection yet.
  const call = outcome(queue.enqueue(request));
  await vi.advanceTimersByTimeAsync(300_000);
  // The waits double from 1 to 8 seconds and then stay at 10: 7 + 8 = 15, 15 + 10 = 25.
  expect(tries.slice(0, 7)).toEqual([0, 1, 3, 7, 15, 25, 35]);
  // With steps of 10 seconds kept up, 15 + 17 × 10 = 185. No try comes after that, though the
  // clock runs on to 300, and the caller gets the server's own error.
  expect(tries.at(-1)).toBe(185);
  expect(await call).toMatchObject({ code: Code.Unavailable, rawMessage: "Server gone" });
  // The request named no `requestId`, so one was filled in on the way, and every try carried the
  // same.
  expect(ids.size).toBe(1);
  expect([...ids][0]).toMatch(/^[0-9a-f-]{36}$/);
});

test("while the server is still at it, it is asked again at once", async () => {
  const { tries } = enqueuing((attempt) => {
    if (attempt < 3) throw unavailable(mendable);
    if (attempt === 3) throw stillWorking();
    if (attempt === 4) throw unavailable(mendable);
  });
  const call = queue.enqueue({});
  await vi.advanceTimersByTimeAsync(10_000);
  await call;
  // The third try, at 3, hears that the work goes on and is repeated without a wait. The failure
  // after it waits 1 second again, not 4, so the last try comes at 4.
  expect(tries).toEqual([0, 1, 3, 3, 4]);
});

test("any other failure, and a cancelled request, is passed on at once", async () => {
  const { tries } = enqueuing((attempt) => {
    // The first call lacks the header that allows another try. The second call has it, so there
    // only the abort ends the waiting.
    throw unavailable(attempt === 1 ? { "X-Quarn-Frayed": "server" } : mendable);
  });
  expect(await outcome(queue.enqueue({}))).toMatchObject({ code: Code.Unavailable });
  const stop = new AbortController();
  const call = outcome(queue.enqueue({}, { signal: stop.signal }));
  await vi.advanceTimersByTimeAsync(500);
  stop.abort();
  expect(await call).toMatchObject({ code: Code.Canceled });
  // One try for each call, both at 0: the abort at 500 ms comes before the second call's next try,
  // due at 1 second.
  expect(tries).toEqual([0, 0]);
});

test("a call that is not followed is given up after two minutes", async () => {
  // Neither handler ever answers, so a call can end only by a limit on the page's side.
  const never = () => new Promise<never>(() => {});
  serve((router) => {
    router.service(BedService, { listBeds: never });
    router.service(QueueService, { enqueue: never });
  });
  const call = outcome(beds.listBeds({}));
  let followed = "waits";
  void outcome(queue.enqueue({})).then(() => {
    followed = "given up";
  });
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await call).toMatchObject({
    code: Code.DeadlineExceeded,
    rawMessage: "no answer in 2 minutes",
  });
  expect(followed).toBe("waits");
});

test("slow and failed calls are reported, but none before the person's choice is known", async () => {
  const reports: TelemetryEvent[][] = [];
  serve((router) => {
    router.service(SettingsService, {
      reportTelemetry({ events }) {
        reports.push(events);
        return {};
      },
    });
    router.service(QueueService, {
      async listQueue() {
        await new Promise((resolve) => setTimeout(resolve, 2000));
        return {};
      },
      moveJob() {
        throw new ConnectError("no such print", Code.NotFound);
      },
    });
  });
  startTelemetry(settings);
  const fail = () => outcome(queue.moveJob({}));
  await fail();
  // Each flush in this minute finds the choice unknown and only plans the next one. After the no,
  // the second failure is not queued at all, and the first, queued without agreement, is filtered
  // out.
  await vi.advanceTimersByTimeAsync(60_000);
  analytics.take(false);
  await fail();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(reports).toEqual([]);

  analytics.take(true);
  const stop = new AbortController();
  const cancelled = outcome(queue.listQueue({}, { signal: stop.signal }));
  stop.abort(new Error("not wanted any more"));
  await cancelled;
  // These 60 failures and the slow call make 61 events within one wait of 10 seconds, so they go
  // out in one report. Its 50 places hold the last 49 failures and then the slow call.
  for (let i = 0; i < 60; i++) await fail();
  const slow = queue.listQueue({});
  await vi.advanceTimersByTimeAsync(10_000);
  await slow;
  expect(reports).toHaveLength(1);
  expect(reports[0]).toHaveLength(50);
  expect(reports[0]?.[0]).toMatchObject({
    kind: "failed",
    what: "/quarn.v1.QueueService/MoveJob",
    code: "not_found",
    message: "no such print",
  });
  expect(reports[0]?.at(-1)).toMatchObject({
    kind: "slow",
    what: "/quarn.v1.QueueService/ListQueue",
    ms: 2000n,
    code: "",
  });
});

test("a file that cannot be had says why", async () => {
  // The drive's name is percent-encoded in the header: %C3%9F is ß in UTF-8, and the message shows
  // it decoded.
  const headers = { "X-Quarn-Away": "Gro%C3%9Fe Platte" };
  vi.stubGlobal("fetch", async () => new Response("", { status: 503, headers }));
  await expect(blobBytes("ab")).rejects.toThrow("On Große Platte, which is not connected");
  // Without the header, the status is all the message can tell.
  vi.stubGlobal("fetch", async () => new Response("", { status: 404 }));
  await expect(blobBytes("ab")).rejects.toThrow("could not fetch the file (404)");
});
