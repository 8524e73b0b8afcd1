/*
 * Checks how angles wrap and how a part is turned until a chosen face looks down, with plain
 * vectors and no mesh.
 */
import { Quaternion, Vector3 } from "three";
import { expect, test } from "vitest";
import { laidOn, normalYaw, turnOf } from "./turns";

test("a yaw stays above -180 and at most 180 degrees", () => {
  // 540 % 360 leaves 180, which stays, while -180 becomes 180.
  expect([270, -180, 180, -270, 540, 0].map(normalYaw)).toEqual([-90, 180, 180, 90, 180, 0]);
});

test.each([
  [0, 0, 1],
  [0, 0, -1],
  [1, 0, 0],
  [0.6, -0.8, 0],
])("a face that looks along %s, %s, %s comes to lie on the plate", (...way) => {
  const turn = turnOf(new Quaternion().setFromAxisAngle(new Vector3(1, 0, 0), 1), 40);
  const down = new Vector3(...way).applyQuaternion(laidOn(turn, new Vector3(...way)));
  expect(down.distanceTo(new Vector3(0, 0, -1))).toBeLessThan(1e-9);
});
