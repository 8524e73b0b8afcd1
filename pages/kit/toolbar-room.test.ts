/*
 * Checks the width left for the status strip, including rounding down and never going below zero.
 */
import { expect, test } from "vitest";
import { statusRoom } from "./toolbar-room";

test("the status strip gets what the other parts leave, but for the title", () => {
  const fixed = [28, 200, 1, 150];
  // Four fixed parts and two more make five gaps: 900 - 32 - 379 - 60 - 120 = 309.
  expect(statusRoom(900, fixed)).toBe(309);
  expect(statusRoom(900.7, fixed)).toBe(309);
  expect(statusRoom(500, fixed)).toBe(0);
});
