/*
 * Checks that the marks sit on the right side of an overhang and that a height limit leaves them
 * out.
 */
import { expect, test } from "vitest";
import { read } from "../../../geometry/part-mesh";
import { stlOf } from "../../../geometry/test-stl";
import { overhangMarks } from "./overhang-tints";

const UNTURNED = { x: 0, y: 0, z: 0, w: 1 };
/** One triangle that faces straight down. */
const facing = read(
  stlOf([
    [
      [0, -1, 10],
      [0, 1, 10],
      [3, 0, 10],
    ],
  ]),
);

test("marks lie just under the overhangs, and only there", () => {
  const { mesh, areas } = overhangMarks(facing, UNTURNED, 0, 30);
  // Corner height 10 plus the default lift 0.04 times the normal's z of -1 gives 9.96.
  expect(mesh?.geometry.getAttribute("position").getZ(0)).toBeCloseTo(9.96);
  expect(areas.list).toEqual([[0]]);
  // A lowest height of 10 equals the triangle's own, so nothing is found and no mesh is built.
  expect(overhangMarks(facing, UNTURNED, 10, 30)).toMatchObject({ areas: { list: [] } });
  expect(overhangMarks(facing, UNTURNED, 10, 30).mesh).toBeUndefined();
});
