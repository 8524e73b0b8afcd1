/*
 * Lays small hand-made meshes out as faces and checks which spots and boxes they hold, which cap
 * height a mark may grow to, and where picking triangles and reading typed sizes draw the line.
 * The tests of a face share one place, in whose frame a is y and b is 20 - x. Many cases sit just
 * to either side of a limit.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { MarkPlaceSchema } from "../../../protocol";
import { parseCap } from "./cap-height";
import { Face, faceTriangles, resize } from "./face";

/** Rectangles of a plane at height 5, as triangles; the normal points up. */
function plane(...rectangles: [x0: number, y0: number, x1: number, y1: number][]) {
  const positions = rectangles.flatMap(([x0, y0, x1, y1]) => [
    ...[x0, y0, 5, x1, y0, 5, x1, y1, 5],
    ...[x0, y0, 5, x1, y1, 5, x0, y1, 5],
  ]);
  const triangles = Array.from({ length: positions.length / 9 }, (_, i) => i);
  return { positions, triangles };
}

/** Its text runs along y, so that its height runs along -x. */
const place = create(MarkPlaceSchema, { x: 20, y: 0, z: 5, uY: 1, normalZ: 1, capHeight: 4 });

test("a mark fits where its box and its margin lie on the face, holes and notches too", () => {
  // 20 mm along the text's way and 12 mm across, with a hole of 1 × 1 mm.
  const whole = plane([8, 0, 20, 20]);
  // Four strips leave out x 13 to 14 and y 10 to 11, which is b 6 to 7 and a 10 to 11 in the
  // mark's frame.
  const holed = plane([8, 0, 20, 10], [8, 11, 20, 20], [8, 10, 13, 11], [14, 10, 20, 11]);
  const [face, pierced] = [whole, holed].map(
    ({ positions, triangles }) => new Face(positions, triangles, place),
  ) as [Face, Face];
  expect([face.covers(0, 0), face.covers(20, 12), face.covers(20.1, 6)]).toEqual([
    true,
    true,
    false,
  ]);
  // At a cap height of 4 the margin is 1.53 mm.
  expect(face.fits(1.6, 1.6, 16.8, 8.8, 4)).toBe(true);
  expect(face.fits(1.5, 1.6, 16.8, 8.8, 4)).toBe(false);
  // The hole touches no edge of the box, so it is the inner spots, at most 0.6 mm apart, that find
  // it.
  expect(pierced.fits(1.6, 1.6, 16.8, 8.8, 4)).toBe(false);
  expect(new Face([], [], place).fits(0, 0, 1, 1, 2)).toBe(false);

  const box = { w: 8, h: 4 };
  const corner = { a: 3, b: 3 };
  expect(resize(face, corner, box, 4, 5)).toBe(5);
  // 99 is first cut to 15, which is too high for a face of 12 mm, so the size is found by halving
  // between 4 and 15.
  const largest = resize(face, corner, box, 4, 99);
  expect(largest).toBeGreaterThan(6);
  expect(face.fits(3, 3, 2 * largest, largest, largest)).toBe(true);
  expect(face.fits(3, 3, 2 * largest + 0.01, largest + 0.01, largest + 0.005)).toBe(false);
  // From a = 15 the box ends at 23 for a cap height of 4 and at 21 for 3, both past the face's 20,
  // so the present 4 stays.
  expect(resize(face, { a: 15, b: 3 }, box, 4, 3)).toBe(4);
});

test("a face is what lies in one plane, wherever it was pressed", () => {
  // Triangle 1 lies 0.03 mm off where 0.02 is allowed, 2 faces the other way, and 3 leans too far,
  // with 0.9987 under the 0.9995 needed.
  const normals = [0, 0, 1, 0, 0, 1, 0, 0, -1, 0, 0.05, 0.9987];
  const planes = [5, 5.03, 5, 5];
  const up = { x: 0, y: 0, z: 1 };
  expect(faceTriangles(normals, planes, up, { x: 9, y: 9, z: 5 })).toEqual([0]);
});

// The range is checked before rounding: 1.96 and 15.04 would round to 2 and 15, yet are refused.
test.each([
  ["3,5", 3.5],
  [" 12 ", 12],
  ["2", 2],
  ["7.26", 7.3],
  ["1.96", undefined],
  ["15.04", undefined],
  ["", undefined],
  ["big", undefined],
])("a size typed as %o is %o", (text, cap) => {
  expect(parseCap(text)).toBe(cap);
});
