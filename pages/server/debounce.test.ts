/*
 * Fake timers drive both the pause and the longest delay.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { soon } from "./debounce";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test("work waits for a burst to end, but not for ever", () => {
  const work = vi.fn();
  const changed = soon(work);
  for (let at = 0; at < 1000; at += 100) {
    changed();
    vi.advanceTimersByTime(100);
  }
  expect(work).not.toHaveBeenCalled();
  vi.advanceTimersByTime(100);
  expect(work).toHaveBeenCalledTimes(1);

  // Calls 100 ms apart leave no 200 ms pause, so only the 2000 ms limit runs the work, at 2000 and
  // 4000 of this loop.
  for (let at = 0; at < 5000; at += 100) {
    changed();
    vi.advanceTimersByTime(100);
  }
  expect(work).toHaveBeenCalledTimes(3);
});
