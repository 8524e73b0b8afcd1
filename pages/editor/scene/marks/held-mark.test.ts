import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { MarkPlaceSchema } from "../../../../protocol";
import { Face } from "../../marks/face";
import { carried } from "./held-mark";

/** Rectangles of the plane z = 0. */
function face(...rectangles: [x0: number, y0: number, x1: number, y1: number][]): Face {
  const corners = rectangles.flatMap(([x0, y0, x1, y1]) => [
    ...[x0, y0, 0, x1, y0, 0, x1, y1, 0],
    ...[x0, y0, 0, x1, y1, 0, x0, y1, 0],
  ]);
  const place = create(MarkPlaceSchema, { uX: 1, normalZ: 1, capHeight: 2 });
  return new Face(corners, [...Array(corners.length / 9).keys()], place);
}

/** 40 × 20 mm with a notch of 4 × 10 mm in the middle of its upper edge. */
const notched = face([0, 0, 40, 10], [0, 10, 18, 20], [22, 10, 40, 20]);
const box = { w: 5, h: 2 };
// With a cap height of 2 mm, 1.03 mm around it stay clear.
const [left, right, top] = [1.03, 40 - 5 - 1.03, 20 - 2 - 1.03];

test.each([
  ["where it fits, also beyond the notch", [30, 14], [30, 14]],
  ["along the edge that stops it", [99, 5], [right, 5]],
  ["into the corner", [-99, 99], [left, top]],
  ["up to the notch and no further", [17, 14], [18 - 5 - 1.03, 14]],
] as const)("a mark is carried %s", (_, [a, b], to) => {
  const at = carried(notched, { a: 5, b: 14 }, { a, b }, box, 2);
  expect(notched.fits(at.a, at.b, box.w, box.h, 2)).toBe(true);
  expect(Math.abs(at.a - to[0])).toBeLessThan(1);
  expect(Math.abs(at.b - to[1])).toBeLessThan(1);
});
