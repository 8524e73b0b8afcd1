/*
 * Drives `CameraFollow` with a real camera and an orbit cut down to what it uses. What is shown
 * and what covers the view are read through functions, so a test reassigns the variables and then
 * reports the change. The camera and orbit are shared by all tests and not put back; only the
 * follower and those variables are new each time.
 */
import { Box3, PerspectiveCamera, Vector3 } from "three";
import { beforeEach, expect, test, vi } from "vitest";
import { CameraFollow } from "./camera-follow";
import { NONE } from "./framing";

const box = (side: number) => new Box3(new Vector3(), new Vector3(side, side, side));
const camera = new PerspectiveCamera(35);
const orbit = {
  target: new Vector3(),
  minDistance: 0,
  maxDistance: 0,
  update: () => true,
};
let shown: Box3 | undefined;
let clear = NONE;
const draw = vi.fn();
let follow: CameraFollow;

beforeEach(() => {
  shown = box(10);
  clear = NONE;
  follow = new CameraFollow({ camera, orbit, shows: () => shown, measure: () => clear, draw });
});

/** Whether the camera looks at the middle of a box of that side. */
const framed = (side: number) =>
  orbit.target.distanceTo(new Vector3(side, side, side).divideScalar(2)) < 1e-6;

test("a hidden view is framed once it shows, and stays as it was when it hides again", () => {
  // Without a size the framing is only owed; the first resize makes up for it.
  follow.shown(true);
  expect(follow.still()).toBe(false);
  follow.resized(800, 600);
  expect([follow.still(), framed(10)]).toEqual([true, true]);
  // Counts as moved by hand, so the next change of size only adapts the lens and leaves the
  // position.
  camera.position.x += 5;
  const left = camera.position.clone();
  follow.resized(800, 600);
  follow.resized(400, 300);
  expect(camera.position.equals(left)).toBe(true);
});

test("the camera follows what is shown until the person moves it", () => {
  follow.resized(800, 600);
  follow.shown();
  shown = box(20);
  follow.shown();
  expect(framed(20)).toBe(true);
  // Differs from the margins used for the last framing, which is what makes `covered` frame again.
  clear = { ...NONE, bottom: 100 };
  const before = camera.position.clone();
  follow.covered();
  expect(camera.position.equals(before)).toBe(false);

  // Carried along, it is as still as before.
  follow.carry(new Vector3(7, 0, 0));
  // The target was at 10, the middle of the box of 20, and moves by 7 to 17. The remembered
  // framing moves along, so this is not taken for a person's move.
  expect([follow.still(), orbit.target.x]).toEqual([true, 17]);
  camera.position.z += 1;
  shown = box(30);
  follow.shown();
  follow.covered();
  expect(framed(30)).toBe(false);
  // Something fresh is framed even after the person has moved the camera.
  follow.shown(true);
  expect(framed(30)).toBe(true);
});

test("nothing moves under the pointer; it is made up for once that has left", () => {
  follow.resized(800, 600);
  follow.shown();
  follow.point();
  shown = box(20);
  follow.shown();
  expect(framed(10)).toBe(true);
  follow.leave();
  expect(framed(20)).toBe(true);
  // An empty box has no middle to look at, so even a fresh one leaves the camera where it was.
  shown = new Box3();
  follow.shown(true);
  expect(framed(20)).toBe(true);
});
