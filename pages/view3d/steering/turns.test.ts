// @vitest-environment jsdom
import { PerspectiveCamera, Vector3 } from "three";
import { expect, test, vi } from "vitest";
import { Orbit } from "./orbit";
import { place } from "./sphere";
import { angleOf, ViewCube, wordsOf } from "./view-cube";
import { attachViewKeys } from "./view-keys";

const QUARTER = Math.PI / 2;

test("arrow keys turn by 15 degrees, with Shift to the next side", () => {
  const el = document.createElement("canvas");
  const camera = new PerspectiveCamera();
  const orbit = new Orbit(camera, el, () => {});
  const turnTo = vi.spyOn(orbit, "turnTo");
  const detach = attachViewKeys(el, camera, orbit);
  const press = (key: string, shiftKey: boolean) =>
    el.dispatchEvent(new KeyboardEvent("keydown", { key, shiftKey }));
  // Puts the camera in place, presses a key and gives back what `turnTo` was asked for, in quarter
  // turns, or undefined if it was not called. `stopGlide` comes first to drop the last goal, which
  // a Shift press would otherwise start from.
  const turned = (key: string, shiftKey: boolean, phi: number, theta: number) => {
    orbit.stopGlide();
    place(camera, orbit.target, { r: 10, phi, theta });
    turnTo.mockClear();
    press(key, shiftKey);
    const [to] = turnTo.mock.calls[0] ?? [];
    return to && [to.phi / QUARTER, to.theta / QUARTER].map((value) => Number(value.toFixed(3)));
  };
  // 15 of 90 degrees is 0.167 of a quarter.
  expect(turned("ArrowLeft", false, QUARTER, 0)).toEqual([1, -0.167]);
  expect(turned("ArrowUp", false, QUARTER, 0)).toEqual([0.833, 0]);
  expect(turned("ArrowRight", true, 1, 0.3)).toEqual([1, 1]);
  // So little below 0 counts as on it, so the next side is 1, not 0.
  expect(turned("ArrowRight", true, 1, -1e-7)).toEqual([1, 1]);
  expect(turned("ArrowLeft", true, 1, 1.6)).toEqual([1, 1]);
  expect(turned("ArrowLeft", true, 1, QUARTER)).toEqual([1, 0]);
  expect(turned("ArrowUp", true, QUARTER, 0.2)).toEqual([0, 0]);
  expect(turned("ArrowDown", true, 0.0001, 0.2)).toEqual([1, 0]);
  // A second press that comes while it still turns counts as well.
  press("ArrowDown", true);
  press("ArrowRight", true);
  // The spy still runs the real `turnTo`, so the goal builds up from the last one, 1 and 0
  // quarters: down makes phi 2, right makes theta 1. Phi is only close, as `Orbit` stops 0.0001
  // short of straight below.
  expect(orbit.goal).toEqual({ phi: expect.closeTo(2 * QUARTER, 3), theta: QUARTER });
  expect(turned("a", false, 1, 1)).toBeUndefined();
  detach();
  expect(turned("ArrowUp", false, 1, 1)).toBeUndefined();
});

test("the cube's sides, edges and corners are named for where they look from", () => {
  const host = document.createElement("div");
  const turnTo = vi.fn();
  const cube = new ViewCube(host, new PerspectiveCamera(), { turnTo });
  const names = [...host.querySelectorAll("button")].map(
    (button) => button.textContent || button.ariaLabel,
  );
  expect(names.slice(0, 5)).toEqual([
    "Look from the back, left and top",
    "Look from the back and top",
    "Look from the back, right and top",
    "Look from the left and top",
    "Top",
  ]);
  // The 54 buttons share 26 names, since an edge lies on two faces and a corner on three.
  expect(new Set(names).size).toBe(6 + 12 + 8);
  // The fifth button is the middle of the top face. Straight up has no angle around, so theta is
  // set to look from the front.
  host.querySelectorAll("button")[4]?.click();
  expect(turnTo).toHaveBeenCalledWith({ phi: 0, theta: -QUARTER });
  expect(angleOf(new Vector3(1, 0, 0))).toEqual({ phi: QUARTER, theta: 0 });
  expect(wordsOf(new Vector3(0, 0, -1))).toBe("the bottom");
  cube.dispose();
  expect(host.childElementCount).toBe(0);
});
