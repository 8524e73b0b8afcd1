/*
 * Checks the convex outline of points and the turn that squares it to the plate. Outlines are
 * compared point by point, so their order counts too: from the leftmost corner, the lower one
 * first. The plain `hull` also serves as the measure for `hullOf`, which sorts out inner points
 * beforehand.
 */
import { expect, test } from "vitest";
import { hull, hullOf, type Point, squareYaw, turned } from "./outline";

const rectangle = (width: number, depth: number): Point[] => [
  [0, 0],
  [width, 0],
  [width, depth],
  [0, depth],
];

test("an outline has only its corners, counter-clockwise", () => {
  const cases: [Point[], Point[]][] = [
    [
      [
        [1, 1],
        [2, 1],
        [0, 1],
        [1, 0],
        [1, 2],
        [2, 2],
        [0, 2],
        [2, 0],
        [0, 0],
        [2, 2],
      ],
      rectangle(2, 2),
    ],
    [
      [
        [3, 3],
        [1, 1],
        [2, 2],
        [1, 1],
      ],
      [
        [1, 1],
        [3, 3],
      ],
    ],
    [
      [
        [2, 5],
        [2, 5],
        [2, 5],
      ],
      [[2, 5]],
    ],
    [[], []],
  ];
  // Inner points, points along a side and repeated ones must all drop out; points on one line
  // leave just their two ends.
  for (const [points, outline] of cases) {
    expect(hull(points)).toEqual(outline);
    expect(hullOf(new Float32Array(points.flat()))).toEqual(outline);
  }
});

test("the outline of many corners misses none of them", () => {
  // Whole numbers with a pattern: many of them lie on one line, or twice on one place.
  const points = Array.from({ length: 5000 }, (_, i): Point => {
    const [x, y] = [(i * 7919) % 211, (i * 104_729) % 197];
    // What lies outside a circle goes to its middle. The round outline bulges past the
    // eight-cornered rim in `hullOf`, so points beyond that rim must be kept.
    return Math.hypot(x - 100, y - 100) < 95 ? [x, y] : [100, 100];
  });
  expect(hullOf(new Float64Array(points.flat()))).toEqual(hull(points));
});

test("a footprint is squared to the plate by the smallest turn", () => {
  expect(squareYaw(rectangle(100, 20))).toBe(0);
  expect(squareYaw(turned(rectangle(50, 50), 30))).toBeCloseTo(-30);
  // From 80 degrees, 10 more reach the next right angle, which is less than 80 back.
  expect(squareYaw(turned(rectangle(100, 20), 80))).toBeCloseTo(10);
  // Its best box is smaller by less than one part in a million.
  expect(
    squareYaw([
      [0, 0],
      [100, 0],
      [100, 20],
      [0, 20.00001],
    ]),
  ).toBe(0);
  expect(
    squareYaw([
      [0, 0],
      [5, 7],
    ]),
  ).toBe(0);
});
