/*
 * Checks how much of a view its overlays leave clear, and that a framed box sits in the middle of
 * that part.
 */
import { Box3, PerspectiveCamera, Vector3 } from "three";
import { expect, test } from "vitest";
import { aim, clearOf, frameTo, NONE } from "./framing";

const over = (left: number, top: number, right: number, bottom: number) => ({
  left,
  top,
  right,
  bottom,
});

// Insets include a gap of 8: the bar takes 600 - 560 + 8 = 48. In the last case 300 and 200 exceed
// the 440 that may be covered, so both shrink by 0.88.
test.each([
  ["nothing over the view", [over(-50, 0, 0, 90), over(10, 10, 10, 90)], {}],
  ["a bar below", [over(8, 560, 368, 592)], { bottom: 48 }],
  ["tools at the left", [over(8, 8, 56, 592)], { left: 64 }],
  ["a corner, cleared upwards", [over(0, 0, 392, 292)], { top: 300 }],
  ["too much", [over(0, 0, 292, 600), over(608, 0, 800, 600)], { left: 264, right: 176 }],
])("the clear part: %s", (_, overlays, insets) => {
  const clear = clearOf(800, 600, overlays);
  for (const [edge, inset] of Object.entries({ ...NONE, ...insets }))
    expect(clear[edge as keyof typeof clear], edge).toBeCloseTo(inset);
});

test("a box fits the clear part, and its middle is the clear part's", () => {
  const cube = new Box3(new Vector3(-50, -50, -50), new Vector3(50, 50, 50));
  const distances = [NONE, { ...NONE, bottom: 48 }].map((clear) => {
    const camera = new PerspectiveCamera(35);
    aim(camera, 800, 600, clear);
    const { far } = frameTo(camera, 800, 600, clear, cube);
    camera.updateMatrixWorld();
    const middle = new Vector3().project(camera);
    // Turns the projected height, from 1 at the top to -1 at the bottom, into pixels: 276 with 48
    // covered below.
    expect(((1 - middle.y) / 2) * 600).toBeCloseTo((600 - clear.bottom) / 2);
    expect(camera.position.length()).toBeCloseTo(far);
    return far.toFixed(2);
  });
  expect(distances).toEqual(["288.96", "335.43"]);
});
