/*
 * Checks both functions at their edges: values outside the range, ranges without width and a step
 * of zero.
 */
import { expect, test } from "vitest";
import { percentOf, tickCount } from "./scale";

test.each([
  [25, 0, 100, 25],
  [-5, 0, 100, 0],
  [3, 2, 4, 50],
  [7, 5, 5, 0],
])("%i in %i to %i lies at %i %%", (value, min, max, percent) => {
  expect(percentOf(value, min, max)).toBe(percent);
});

// Steps of 1 would make 101 ticks, above the 41 allowed, so none.
test.each([
  [0, 100, 1, 0],
  [0, 100, 10, 11],
  [0, 0.4, 0.01, 41],
  [0, 100, 0, 0],
  [5, 5, 1, 0],
])("%d to %d in steps of %d has %i ticks", (min, max, step, count) => {
  expect(tickCount(min, max, step)).toBe(count);
});
