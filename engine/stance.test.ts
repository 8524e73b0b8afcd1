/*
 * Turns one set of random triangles fifty ways, by the engine's `Mesh` and by the geometry that is
 * drawn, and expects width, depth and height to agree within 0.001.
 */
import { BufferAttribute, BufferGeometry, Quaternion } from "three";
import { expect, test } from "vitest";
import { turning } from "../geometry/footprint";
import { turnOf } from "../geometry/turns";
import { Mesh } from "./mesh";

test("a turned part takes the same room here as where it is drawn", () => {
  // Starting from a fixed seed, each run gets the same corners and turns; a seed of 0 would stay
  // 0.
  let seed = 1;
  const random = () => {
    seed = (seed * 48271) % 2147483647;
    return seed / 2147483647 - 0.5;
  };
  // A hundred triangles, with coordinates between -100 and 100.
  const corners = Float32Array.from({ length: 900 }, () => 200 * random());
  const geometry = new BufferGeometry();
  geometry.setAttribute("position", new BufferAttribute(corners, 3));
  const mesh = new Mesh(corners);
  for (let round = 0; round < 50; round++) {
    const { x, y, z, w } = new Quaternion(random(), random(), random(), random()).normalize();
    const yaw = 360 * random();
    const { width, depth, height } = mesh.stance({ X: x, Y: y, Z: z, W: w }, yaw).shadow;
    const drawn = turning("part", geometry, turnOf(new Quaternion(x, y, z, w), yaw));
    const { x0, y0, x1, y1 } = drawn.box;
    for (const [here, there] of [
      [width, x1 - x0],
      [depth, y1 - y0],
      [height, drawn.height],
    ] as const)
      expect(Math.abs(here - there)).toBeLessThan(0.001);
  }
});
