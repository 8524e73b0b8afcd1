// @vitest-environment jsdom
import { flushSync } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { OnshapeQueueSnapshot } from "../../../bridge/records";
import { now } from "../../data/clock.svelte";
import { onshapeQueue, watchOnshapeQueue } from "./onshape-queue.svelte";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const idle: OnshapeQueueSnapshot = {
  waiting: [],
  done: [],
  held: [],
  burst: { done: 0, total: 0 },
  gapMs: 500,
};

test("the queue shows while it is busy and a little longer, and its ages go on for as long", async () => {
  // Replaced by the listener once the queue is followed, so the test can speak as the shell.
  let tell = (_: OnshapeQueueSnapshot) => {};
  vi.stubGlobal("quarn", {
    onshapeQueue: async () => idle,
    onOnshapeQueue: (hear: typeof tell) => {
      tell = hear;
      return () => {};
    },
  });
  const stop = watchOnshapeQueue();
  // The first flush starts or stops the clock to suit the last change before time moves; the
  // second settles what the passed time changed.
  const after = async (ms: number) => {
    flushSync();
    await vi.advanceTimersByTimeAsync(ms);
    flushSync();
    return onshapeQueue.shown;
  };
  expect(await after(0)).toBe(false);

  // At 9 s the wait still holds the queue on show. At 11 s it is over, and the queue was last told
  // busy 11 s ago, beyond the 4 s it lingers.
  tell({ ...idle, held: [{ what: "Export", until: Date.now() + 10_000 }] });
  expect(await after(9000)).toBe(true);
  expect(now.ms).toBe(Date.now());
  // The shell says nothing when the wait is over.
  expect(await after(2000)).toBe(false);

  tell({ ...idle, held: [{ what: "Export", until: Date.now() + 10_000 }] });
  tell(idle);
  expect(await after(3000)).toBe(true);
  onshapeQueue.open = true;
  expect(await after(60_000)).toBe(true);
  expect(now.ms).toBe(Date.now());
  // Busy was 63 s ago, so nothing but open kept it there.
  onshapeQueue.open = false;
  expect(await after(0)).toBe(false);
  stop();
});
