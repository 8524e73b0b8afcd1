/*
 * Checks where plates are placed and which plate a point is given to, with all plates 256 wide and
 * gaps of 60.
 */
import { expect, test } from "vitest";
import { layOut, plateAt, plateUnder } from "./plate-rows";

const plates = (...depths: number[]) => depths.map((depth) => ({ width: 256, depth }));
const places = (...depths: number[]) => layOut(plates(...depths)).map(({ x, y }) => [x, y]);

test("plates stand in rows, the first furthest back", () => {
  expect(places()).toEqual([]);
  expect(places(256, 180, 256)).toEqual([
    [0, 0],
    [316, 0],
    [632, 0],
  ]);
  // Four plates make two rows of two. The front row starts at 0, and its depth of 256 plus the gap
  // puts the back row at 316.
  expect(places(180, 256, 256, 100)).toEqual([
    [0, 316],
    [316, 316],
    [0, 0],
    [316, 0],
  ]);
  expect(places(...Array(10).fill(100)).map(([, y]) => y)).toEqual([
    ...[320, 320, 320, 320],
    ...[160, 160, 160, 160],
    ...[0, 0],
  ]);
});

test("a point between plates belongs to the nearer one, halfway to the first", () => {
  const two = plates(256, 256);
  const corners = layOut(two);
  const at = (x: number, y: number) => [
    plateAt(two, corners, x, y),
    plateUnder(two, corners, x, y),
  ];
  expect(at(256, 256)).toEqual([0, 0]);
  // x = 286 is 30 from both plates, and a tie keeps the earlier; at 287 it is 31 against 29.
  expect(at(286, 10)).toEqual([0, -1]);
  expect(at(287, 10)).toEqual([1, -1]);
  expect(at(400, -500)).toEqual([1, -1]);
  expect(plateAt([], [], 0, 0)).toBe(-1);
});
