import { expect, test } from "vitest";
import { areasOf, toggled } from "./areas";
import { facingDown, overhangs } from "./overhangs";
import { read } from "./part-mesh";
import { stlOf } from "./test-stl";

const UNTURNED = { x: 0, y: 0, z: 0, w: 1 };
const HALF = Math.SQRT1_2;

/** One triangle that faces down, so many degrees from flat, with its middle at a height. */
function facing(degrees: number, height: number) {
  const y = Math.cos((degrees * Math.PI) / 180);
  const z = Math.sin((degrees * Math.PI) / 180);
  return read(
    stlOf([
      [
        [0, -y, height - z],
        [0, y, height + z],
        [3, 0, height],
      ],
    ]),
  );
}

test("overhangs are flatter than the slicer holds up, and off the plate", () => {
  const found = (degrees: number, height: number, threshold?: number) => {
    const part = facing(degrees, height);
    return [overhangs(part, UNTURNED, 0, threshold), facingDown(part, UNTURNED, 0)].map(
      (triangles) => triangles.length === 1,
    );
  };
  expect(found(0, 0.3)).toEqual([false, false]);
  expect(found(0, 0.31)).toEqual([true, true]);
  expect(found(30.99, 10)).toEqual([true, true]);
  expect(found(31, 10)).toEqual([false, true]);
  expect(found(45, 10, 45)).toEqual([true, true]);
  expect(found(88.9, 10)).toEqual([false, true]);
  expect(found(89.1, 10)).toEqual([false, false]);
});

test("a part is judged as it lies", () => {
  const wall = facing(90, 10);
  expect(overhangs(wall, UNTURNED, 0)).toEqual([]);
  // The wall faces back: turned over backwards it faces down, turned forwards up.
  expect(overhangs(wall, { x: -HALF, y: 0, z: 0, w: HALF }, -5)).toEqual([0]);
  expect(overhangs(wall, { x: HALF, y: 0, z: 0, w: HALF }, -50)).toEqual([]);
});

test("triangles that share an edge are one area", () => {
  const [a, b, c, d] = [
    [0, 0, 9],
    [0, 10.0001, 9],
    [10, 0, 9],
    [10, 10, 9],
  ] as const;
  const part = read(
    stlOf([
      [a, b, c],
      // Its copy of b is off by less than a thousandth, that of the fourth by more.
      [[0, 10.0004, 9], d, c],
      [d, [20, 20, 9], [20, 10, 9]],
      [a, [-10, 0, 9], [0, 10.0006, 9]],
      // A third triangle on the edge from b to c.
      [b, [5, 5, 0], c],
    ]),
  );
  const { list, of } = areasOf(part, [0, 1, 2, 3, 4, 1, 99]);
  expect(list).toEqual([[0, 1], [2], [3], [4]]);
  expect([...of]).toEqual([0, 0, 1, 2, 3]);
  expect([...areasOf(part, [1]).of]).toEqual([-1, 0, -1, -1, -1]);
});

test("an area is painted and wiped whole", () => {
  expect(toggled([5, 2], [2, 17], true)).toEqual([2, 5, 17]);
  expect(toggled([5, 2], [2, 17], false)).toEqual([5]);
});
