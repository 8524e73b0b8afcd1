/*
 * Checks the words for past times against one fixed moment, mostly at the edges where they change.
 * Groups and dates go by calendar days, ages by the time passed, so both kinds of edge are
 * covered.
 */
import { expect, test, vi } from "vitest";
import { age, freshAge, nextFreshAge, period, relativeDateTime } from "./dates";

/**
 * A text without a zone is read as local time, so the days fall the same wherever the tests run.
 */
const at = (text: string) => new Date(text).getTime();
const NOW = at("2026-03-15T15:07:00");
const MINUTE = 60_000;

// The edges lie at 7 and 30 days: 8 March is 7 days back, 7 March is 8, and 12 February is 31,
// which gives the month. A day to come counts as today.
test.each([
  ["2026-03-16T09:00:00", "Today"],
  ["2026-03-14T00:01:00", "Yesterday"],
  ["2026-03-08T12:00:00", "Previous 7 Days"],
  ["2026-03-07T12:00:00", "Previous 30 Days"],
  ["2026-02-12T12:00:00", "February"],
  ["2025-12-31T12:00:00", "2025"],
])("%s belongs to %s", (day, heading) => {
  expect(period(at(day), NOW)).toBe(heading);
});

test("the day before is yesterday also when the clocks went forward", () => {
  vi.stubEnv("TZ", "Europe/Berlin");
  // The 29th has 23 hours: 24 hours before half past midnight on the 30th it is still the 28th.
  const now = at("2026-03-30T00:30:00");
  expect(period(at("2026-03-29T12:00:00"), now)).toBe("Yesterday");
  // Less than 24 hours back, yet two calendar days, so it is not yesterday.
  expect(period(at("2026-03-28T23:45:00"), now)).toBe("Previous 7 Days");
  vi.unstubAllEnvs();
});

// These ages are rounded to the nearest: 59,500 ms makes 60 s and so 1 min, and 90 minutes make 2
// h.
test.each([
  [-5000, "just now"],
  [4000, "just now"],
  [5000, "5 s ago"],
  [59_499, "59 s ago"],
  [59_500, "1 min ago"],
  [90_000, "2 min ago"],
  [89 * MINUTE, "1 h ago"],
  [90 * MINUTE, "2 h ago"],
])("an age of %i ms is %s", (passed, words) => {
  expect(age(NOW - passed, NOW)).toBe(words);
});

// Here minutes are cut off, not rounded. At 119,000 ms the next full minute is 1000 ms away; a
// time 2000 ms ahead has those 2000 to wait besides the first minute.
test.each([
  [59_000, "just now", 1000],
  [60_000, "1 min ago", 60_000],
  [119_000, "1 min ago", 1000],
  [(24 * 60 - 1) * MINUTE, "23 h ago", 60_000],
  [-2000, "just now", 62_000],
])("freshness of %i ms is %s and changes after %i ms more", (passed, words, next) => {
  expect(freshAge(NOW - passed, NOW)).toBe(words);
  expect(nextFreshAge(NOW - passed, NOW)).toBe(next + 20);
});

test.each([
  [0, "None"],
  [at("2026-03-15T00:01:00"), "Today, 12:01 am"],
  [at("2026-03-14T00:01:00"), "Yesterday, 12:01 am"],
  [at("2026-03-13T23:59:00"), "Mar 13, 11:59 pm"],
  [at("2026-03-16T00:01:00"), "Mar 16, 12:01 am"],
  [at("2025-12-31T15:07:00"), "Dec 31, 2025, 3:07 pm"],
])("the moment %i is %s", (ms, words) => {
  // No second argument is given below, so the current time comes from Date.now() and has to be
  // set.
  vi.setSystemTime(NOW);
  expect(relativeDateTime(ms)).toBe(words);
  vi.useRealTimers();
});

test("after a day the words are the date, which is yesterday's for another one at most", () => {
  const before = NOW - 24 * 60 * MINUTE;
  expect([freshAge(before, NOW), age(before, NOW)]).toEqual(Array(2).fill("Yesterday, 3:07 pm"));
  // "Yesterday" may still turn into a date, so it is looked at each minute until two days have
  // passed.
  expect(nextFreshAge(before, NOW)).toBe(MINUTE + 20);
  expect(nextFreshAge(before, NOW + 24 * 60 * MINUTE)).toBeUndefined();
});
