/*
 * Checks the texts made from numbers, times and errors, mostly at the values where rounding or a
 * change of unit alters the result. Times are built in the computer's own time zone, so the
 * expected words hold wherever the tests run. The time zone test replaces a method of Date for a
 * while and puts it back before it compares.
 */
import { expect, test, vi } from "vitest";
import {
  ago,
  clockTime,
  dateTime,
  dims,
  duration,
  finishAt,
  grams,
  message,
  monthAndDay,
  plural,
  pointOf,
  size,
  tryName,
} from "./formats";

/**
 * Months count from zero, as in Date: 5 is June and 2 is March.
 */
const local = (...at: [number, number, number, number?, number?]) => new Date(...at).getTime();
const blanks = (text: string) => text.replace(/\s/g, " ");

// Rounding to minutes comes before the choice of unit: 30 s is half a minute and rounds up to 1,
// 89 s rounds down to 1, and 3599 s becomes 60 minutes, hence "1 h".
test.each([
  [undefined, "—"],
  [-3, "—"],
  [29, "29 s"],
  [30, "1 min"],
  [89, "1 min"],
  [3599, "1 h"],
  [3661n, "1 h 1 min"],
  [3_600_000, "1000 h"],
])("a duration of %s seconds reads %s", (seconds, words) => {
  expect(duration(seconds)).toBe(words);
});

test("sizes, weights and lengths have one decimal below ten", () => {
  // GB is the last unit, so 5e12 bytes stay at 5000 GB.
  expect([999, 1000, 4_230_000n, 120_000, 5e12].map(size)).toEqual([
    "999 bytes",
    "1.0 KB",
    "4.2 MB",
    "120 KB",
    "5000 GB",
  ]);
  expect([0, 7.5, 212.4].map(grams)).toEqual(["—", "7.5 g", "212 g"]);
  // The number of decimals is chosen before rounding: 9.96 is below ten and so keeps one, as 10.0.
  expect(dims(9.96, 20.4, 3)).toBe("10.0 × 20 × 3.0 mm");
  expect([plural(1, "part"), plural(30_720n, "triangle")]).toEqual(["1 part", "30720 triangles"]);
});

test("ages", () => {
  const now = local(2026, 5, 15, 12);
  // Negative seconds give a moment in the future, which counts as no time ago.
  const before = (seconds: number) => ago(BigInt(now - seconds * 1000), now);
  const hour = 3600;
  expect(before(-60)).toBe("just now");
  expect(before(59.4)).toBe("59 s ago");
  expect(before(59.6)).toBe("1 min ago");
  expect(before(1.5 * hour)).toBe("2 h ago");
  expect(before(24 * hour)).toBe("yesterday");
  expect([2, 45, 400, 800].map((days) => before(days * 24 * hour))).toEqual([
    "2 days ago",
    "1 month ago",
    "1 year ago",
    "2 years ago",
  ]);
  // 23 h 45 min round to 24 h, yet no midnight lies between, so "yesterday" would be wrong.
  expect(ago(local(2026, 5, 15, 0, 5), local(2026, 5, 15, 23, 50))).toBe("24 h ago");
});

test("times of day and dates", () => {
  const at = local(2024, 2, 5, 15, 7);
  expect(blanks(clockTime(BigInt(at)))).toBe("3:07 pm");
  expect(blanks(finishAt(60, at))).toBe("4:07 pm");
  expect(dateTime(0n)).toBe("Not known");
  expect(blanks(dateTime(at, at + 3 * 60_000))).toBe("Mar 5, 3:07 pm (3 min ago)");
  expect(blanks(dateTime(at, local(2026, 2, 5)))).toBe("Mar 5, 2024, 3:07 pm (2 years ago)");
});

test("a day follows the computer to another time zone", () => {
  const at = Date.parse("2026-03-05T02:30Z");
  const zone = vi.spyOn(Date.prototype, "getTimezoneOffset");
  // Offsets are minutes behind UTC: -540 moves 02:30 on to 11:30 the same day, 300 moves it back
  // to 21:30 the day before. The same formatter serves both, so the offset has to be read at each
  // call.
  const days = [-540, 300].map((offset) => {
    zone.mockReturnValue(offset);
    return monthAndDay.format(at);
  });
  zone.mockRestore();
  expect(days).toEqual(["Mar 5", "Mar 4"]);
});

test("an error is shown without what carried it", () => {
  const bridged = "Error invoking remote method 'quarn:send-part': Error: [not_found] no such file";
  expect(message(new Error(bridged))).toBe("no such file");
  // Brackets are cut off only around lower-case letters and underscores, so a name with a capital,
  // space or digit stays.
  expect(message(new Error("[Part 3] is missing"))).toBe("[Part 3] is missing");
  expect(message("a text")).toBe("a text");
});

test("a problem's reason is its title while it is short", () => {
  expect(pointOf("Could not slice", " too tall ")).toEqual({ title: "too tall", details: [] });
  // The reason has eight characters, over the limit of four given here, and moves to the details.
  expect(pointOf("Could not slice", "too tall", 4)).toEqual({
    title: "Could not slice",
    details: ["too tall"],
  });
  expect(pointOf("Could not slice", "")).toEqual({ title: "Could not slice", details: [] });
});

test("counts", () => {
  expect([plural(1n, "bed"), plural(3, "bed"), plural(0, "copy", "copies")]).toEqual([
    "1 bed",
    "3 beds",
    "0 copies",
  ]);
  expect([1, 10, 11].map(tryName)).toEqual(["First try", "Tenth try", "Try number 11"]);
});
