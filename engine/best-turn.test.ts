/*
 * Turns parts of known shape in several ways, asks the mesh for its best turn and measures how the
 * part lies after it. Sizes are compared rather than turns, since a part may rightly end up a
 * quarter turn round.
 */
import { expect, test } from "vitest";
import { DEMO_PARTS } from "../quarn/mesh/demo-parts";
import { raised, rounded } from "../quarn/mesh/shapes";
import { joined, laid, moved, sizeOf, transformed } from "../quarn/mesh/soup";
import { standsBare } from "./footing";
import { Mesh } from "./mesh";
import type { Quaternion } from "./records";
import { STRAIGHT } from "./turn";

const turned = (soup: Float32Array, { X, Y, Z, W }: Quaternion) =>
  laid(soup, { x: X, y: Y, z: Z, w: W });

/** On its head, on its back, and any way. */
const turns = [
  { X: 1, Y: 0, Z: 0, W: 0 },
  { X: Math.SQRT1_2, Y: 0, Z: 0, W: Math.SQRT1_2 },
  { X: 0.3, Y: 0.5, Z: 0.1, W: 0.806 },
];

test("a part that comes turned any way is laid as it prints best, and one that lies well stays", () => {
  const standing = ["hook", "box", "vase", "bracket", "pot", "rook", "knob", "rocket", "rack"];
  for (const { key, shape } of DEMO_PARTS) {
    if (!standing.includes(key)) continue;
    const soup = shape();
    // A part already lying well has to give STRAIGHT itself. The key stands beside the value so
    // that a failure names the part.
    expect([key, new Mesh(soup).best]).toEqual([key, STRAIGHT]);
    for (const turn of turns) {
      const mesh = new Mesh(turned(soup, turn));
      const { x, y, z } = sizeOf(turned(mesh.corners, mesh.best));
      const upright = sizeOf(soup);
      expect([key, Math.round(z)]).toEqual([key, Math.round(upright.z)]);
      // Square to the plate, either way round.
      expect(x * y).toBeLessThan(1.05 * upright.x * upright.y);
    }
  }
});

test("a part never comes to stand on mere corners while it has a face to stand on", () => {
  // Three bars of 6 × 6 × 60 mm cross at their middles, which leaves six small square ends to
  // stand on.
  const bar = moved(raised(rounded(-3, -3, 6, 6, 0.1), 60), 0, 0, -30);
  const jack = joined([
    bar,
    transformed(bar, [0, 0, 1, 0, 0, 1, 0, 0, -1, 0, 0, 0]),
    transformed(bar, [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0]),
  ]);
  // About 55° of tilt, which brings a diagonal of the jack upright, so that it rests on corners of
  // three ends.
  const onThreeCorners = { X: 0.325, Y: -0.325, Z: 0, W: 0.888 };
  // Makes sure that this stance is a bare one; otherwise the loop below would prove less.
  expect(standsBare(new Mesh(jack), onThreeCorners)).toBe(true);
  for (const turn of [...turns, onThreeCorners]) {
    const mesh = new Mesh(turned(jack, turn));
    expect(standsBare(mesh, mesh.best)).toBe(false);
  }
});
