import { expect, test } from "vitest";
import { statusRoom } from "./toolbar-room";

test("the status strip gets what the other parts and the words leave", () => {
  const fixed = [28, 200, 1, 150];
  expect(statusRoom(900, fixed, 90)).toBe(309);
  expect(statusRoom(900.7, fixed, 90)).toBe(309);
  expect(statusRoom(900, fixed, 200)).toBe(229);
  expect(statusRoom(500, fixed, 90)).toBe(0);
});
