/*
 * Checks the movable clock against faked system timers: first that moving it on runs due timers in
 * order and leaves the rest correctly armed, then that changes to the system's date do not disturb
 * waits.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { MovableClock } from "./clock";

beforeEach(() => {
  // setImmediate stays real, because the clock's advance awaits it between timers and would hang
  // on a faked one.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date", "performance"] });
});
afterEach(() => {
  vi.useRealTimers();
});

const HOUR = 3_600_000;

test("what becomes due on the way runs in its order, also what it sets going", async () => {
  const clock = new MovableClock();
  const start = clock.now();
  const ran: [string, number][] = [];
  const note = (name: string) => () => ran.push([name, (clock.now() - start) / HOUR]);
  clock.setTimeout(note("after"), 7 * HOUR);
  const dropped = clock.setTimeout(note("dropped"), HOUR);
  const hourly = clock.setInterval(note("hourly"), 2 * HOUR);
  clock.setTimeout(async () => {
    note("first")();
    // The second timer is set only after this pause, so it runs at 1.5 hours only if advance lets
    // pending promises finish before choosing the next timer.
    await Promise.resolve();
    clock.setTimeout(note("second"), HOUR / 2);
  }, HOUR);
  clock.clear(dropped);
  await clock.advance(5 * HOUR);
  expect(ran).toEqual([
    ["first", 1],
    ["second", 1.5],
    ["hourly", 2],
    ["hourly", 4],
  ]);
  // The clock stops at the full five hours, not at the last timer that ran, which was due at four.
  expect(clock.now() - start).toBe(5 * HOUR);
  clock.clear(hourly);
  // From here the system's own time goes on.
  vi.advanceTimersByTime(2 * HOUR - 1);
  expect(ran).toHaveLength(4);
  vi.advanceTimersByTime(1);
  expect(ran.at(-1)).toEqual(["after", 7]);
});

test("a clock that is set neither hurries nor holds up what waits", () => {
  const ran = vi.fn();
  new MovableClock().setInterval(ran, 1000);
  for (const hours of [1, -2]) {
    // Only the date jumps, an hour forward and then two back; the interval still runs once per
    // second that passes.
    vi.setSystemTime(Date.now() + hours * HOUR);
    vi.advanceTimersByTime(1000);
  }
  expect(ran).toHaveBeenCalledTimes(2);
});
