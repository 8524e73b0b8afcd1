/*
 * Checks how typed corners are read or refused, and how stored corners are split into areas.
 * Reading brings several ways of writing to one form, "XxY" in lower case.
 */
import { expect, test } from "vitest";
import { areas, parseCorners } from "./keep-out";

const strip = ["0x0", "256x0", "256x15", "0x15"];

test.each([
  ["0x0, 256x0, 256X15, 0x15", strip],
  ["0 0 256 0 256 15 0 15", strip],
  ["0,0;256,0;256,15;0,15", strip],
  ["-5x10.5 1x1\n2x2", ["-5x10.5", "1x1", "2x2"]],
  ["  ", []],
])("reads %j", (text, corners) => {
  expect(parseCorners(text)).toEqual({ corners, error: "" });
});

// One "x" anywhere turns pairing off, so "10 x 20" fails at its lone "10". "here there" has none
// and is paired before it is refused.
test.each([
  ["10 x 20", '"10" is not a corner: write it XxY, in mm.'],
  ["10x20, 30,40", '"30" is not a corner: write it XxY, in mm.'],
  ["here there", '"herexthere" is not a corner: write it XxY, in mm.'],
  ["0 0 5", "Corners come in pairs: X then Y."],
  ["0x0 5x5", "An area needs at least three corners."],
])("refuses %j", (text, error) => {
  expect(parseCorners(text)).toEqual({ corners: [], error });
});

test("four corners make an area, any other number one of them all", () => {
  const corners = (n: number) => Array.from({ length: n }, (_, i) => `${i}x${i * i}`);
  const sizes = (n: number) => areas(corners(n)).map((area) => area.length);
  expect([2, 3, 4, 5, 8].map(sizes)).toEqual([[], [3], [4], [5], [4, 4]]);
  // The stored form is matched in lower case, so "3X4" is dropped and the other three make one
  // area.
  expect(areas(["1,2", "3X4", "5x6", "7x8"])).toEqual([
    [
      [1, 2],
      [5, 6],
      [7, 8],
    ],
  ]);
});
