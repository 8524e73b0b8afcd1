/*
 * Checks the edges of chart geometry: where a tip changes sides, and how bars scale with empty
 * rows.
 */
import { expect, test } from "vitest";
import { type BarRow, spansOf } from "./bars";
import { besidePointer } from "./pointer-tip";

test("a tip stands where there is room and never above its card", () => {
  // 54 of 100 is below 0.55, so left is 54 + 12; 55 is not, so right is 100 - 55 + 12.
  expect([besidePointer(54, 5, 100), besidePointer(55, 40, 100)]).toEqual([
    { top: 0, left: 66 },
    { top: 28, right: 57 },
  ]);
});

test("bars are as long as their sums, or all as long as the track", () => {
  const row = (...values: number[]): BarRow => ({
    label: "",
    parts: values.map((value) => ({ label: "", color: "", reading: "", value })),
  });
  // The sums are 2, 8 and 0.
  const rows = [row(1, 1), row(3, 5), row()];
  expect([spansOf(rows, "count"), spansOf(rows, "share"), spansOf([row(0)], "count")]).toEqual([
    [0.25, 1, 0],
    [1, 1, 1],
    [1],
  ]);
});
