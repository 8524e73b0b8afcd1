/*
 * Checks how intervals map to steps and words, and how amounts are written.
 */
import { expect, test } from "vitest";
import { CHECK_STEPS, checkWords, dollars, stepOf } from "./check-every";

test("an interval stands at the nearest step and keeps its own words", () => {
  const at = (seconds: number) => [(CHECK_STEPS[stepOf(seconds)] ?? 0) / 60, checkWords(seconds)];
  // Nearness goes by ratio: 90 minutes is 1.5 times 60 but 120 is only 1.33 times 90, so 120 wins.
  expect([0, 60, 1200, 3000, 5400, 14400].map(at)).toEqual([
    [30, "Every 30 minutes"],
    [1, "Every minute"],
    [15, "Every 20 minutes"],
    [60, "Every 50 minutes"],
    [120, "Every 90 minutes"],
    [240, "Every 4 hours"],
  ]);
  expect([0.0123, 1.5].map(dollars)).toEqual(["$0.0123", "$1.50"]);
});
