/*
 * Checks on fake time that watchers share one timer.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { now, watchClock } from "./clock.svelte";

beforeEach(() => {
  vi.useFakeTimers({ now: 5000 });
});
afterEach(() => {
  vi.useRealTimers();
});

test("one timer serves all watchers, and none when nobody watches", () => {
  const first = watchClock();
  const second = watchClock();
  expect(now.ms).toBe(5000);
  expect(vi.getTimerCount()).toBe(1);
  first();
  // A second stop must not count, or the timer would end while the other watcher still needs it.
  first();
  vi.advanceTimersByTime(1000);
  expect(now.ms).toBe(6000);
  second();
  expect(vi.getTimerCount()).toBe(0);
});
