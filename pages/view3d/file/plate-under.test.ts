/*
 * Checks the size of the plate chosen for a part, and the box that the camera frames on it.
 */
import { Vector3 } from "three";
import { expect, test } from "vitest";
import { boxAround, plateUnder } from "./plate-under";

const printer = { width: 256, depth: 256, look: { model: "bed", texture: "" } };
const size = (x: number, y: number, z = 10) => new Vector3(x, y, z);

test("a part stands on the printer's plate where it fits, else on one made for it", () => {
  const sides = (x: number, y: number, on?: typeof printer) => {
    const { width, depth } = plateUnder(size(x, y), on);
    return [width, depth];
  };
  expect(sides(50, 30)).toEqual([70, 50]);
  expect(sides(10, 4)).toEqual([20, 20]);
  // A sixth of 300 is 50 of room on each side, so 400.
  expect(sides(300, 300, printer)).toEqual([400, 400]);
  expect(plateUnder(size(256, 10), printer)).toBe(printer);
});

test("the camera takes in a small plate whole, and of a printer's what is around the part", () => {
  // The margin is 20 / 4 + 10 = 15, so 25 each way from the middle at 128; the height counts as at
  // least 1.
  const flat = boxAround(size(20, 20, 0.2), printer);
  expect([flat.min.toArray(), flat.max.toArray()]).toEqual([
    [103, 103, -3],
    [153, 153, 1],
  ]);
  const whole = boxAround(size(50, 30), { width: 70, depth: 50 });
  expect([whole.min.toArray(), whole.max.toArray()]).toEqual([
    [0, 0, -3],
    [70, 50, 10],
  ]);
});
