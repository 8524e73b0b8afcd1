/*
 * Pins the sizes of the drawn devices, keypad and badges to worked-out numbers, so that a changed
 * proportion shows up here.
 */
import { expect, test } from "vitest";
import { A, badgeOn, deviceSize, keypad, P1, X } from "./frame";

test("a device is as large as its screen, its edge and its keypad", () => {
  expect([A, X].map(deviceSize)).toEqual([
    { width: 348, height: 268 },
    { width: 428, height: 253 },
  ]);
  // 0.06 * 96 is under the least edge of 10, so the height is 96 + 2 * 10 = 116.
  const { width, height } = deviceSize(P1);
  expect([width, height]).toEqual([expect.closeTo(397.52), 116]);
  const { x, y, keys } = keypad(P1);
  expect([x, y, keys.ok.radius]).toEqual([expect.closeTo(302.24), 58, expect.closeTo(15.2064)]);
  expect([keys.pause.x, keys.pause.y]).toEqual([expect.closeTo(366), expect.closeTo(31.8112)]);
});

test("a number stays whole at the screen's edge", () => {
  const badge = (x: number, y: number) => badgeOn({ x, y, width: 20, height: 20 }, X);
  const radius = expect.closeTo(11.2);
  // The ring begins at 0 - 3 = -3, so x is raised to the radius, 0.028 * 400 = 11.2, while y stays
  // at 97.
  expect(badge(0, 100)).toEqual({ x: radius, y: 97, radius });
  expect(badge(100, 2)).toEqual({ x: 97, y: radius, radius });
});
