/*
 * Checks what a turned 40 by 20 by 10 box takes of the plate, and when a footprint comes from the
 * store. The store outlives each test, so meshes are told apart by the name given as hash.
 */
import { BoxGeometry, Quaternion, Vector3 } from "three";
import { expect, test } from "vitest";
import { turning } from "./footprint";

const box = new BoxGeometry(40, 20, 10).toNonIndexed();
const up = new Vector3(0, 0, 1);
const yaw = (degrees: number) => new Quaternion().setFromAxisAngle(up, (degrees * Math.PI) / 180);

test("a part turned by a quarter takes as much room the other way", () => {
  const { min, height, box: room, outline } = turning("box", box, yaw(90));
  // The turn leaves tiny errors in the sides, so they are rounded to four decimals.
  const rounded = Object.entries(room).map(([side, at]) => [side, Math.round(at * 1e4) / 1e4]);
  expect(Object.fromEntries(rounded)).toEqual({ x0: -10, y0: -20, x1: 10, y1: 20 });
  expect([min.x, min.y, min.z, height]).toEqual([room.x0, room.y0, -5, 10]);
  expect(outline).toHaveLength(4);
});

test("footprints are kept by mesh and turn, until there are too many", () => {
  const first = turning("a", box, yaw(0));
  // So small a turn changes the quaternion by about 9e-9, which six decimals in the key drop.
  expect(turning("a", box, yaw(1e-6))).toBe(first);
  expect(turning("b", box, yaw(0))).not.toBe(first);
  // Adding to more than 256 entries empties the store first, so 257 other meshes are sure to push
  // "a" out.
  for (let i = 0; i < 257; i++) turning(`part ${i}`, box, yaw(0));
  expect(turning("a", box, yaw(0))).not.toBe(first);
});
