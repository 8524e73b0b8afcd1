// @vitest-environment jsdom
import { PerspectiveCamera, Vector3 } from "three";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setComputer } from "../../data/computer.svelte";
import { PRESETS, presetOf } from "../view-presets";
import { Navigation } from "./navigation";
import { Orbit } from "./orbit";
import { place, sphereOf } from "./sphere";

/**
 * The view is a square of this many pixels, so a drag of one pixel turns by 2π / 1000, about
 * 0.0063.
 */
const HIGH = 1000;
const facts = { server: "", device: "", configured: true, hosting: false, accent: "", version: "" };
let orbit: Orbit;
let controls: Navigation;
const moved = vi.fn();

beforeEach(() => {
  setComputer({ ...facts, platform: "linux" });
  const el = document.createElement("canvas");
  // jsdom lays nothing out and would report sizes of 0. They are getters without setters, so they
  // are defined on the element rather than assigned.
  const size = { clientHeight: HIGH, clientWidth: HIGH };
  for (const [name, value] of Object.entries(size)) Object.defineProperty(el, name, { value });
  el.getBoundingClientRect = () => new DOMRect(0, 0, HIGH, HIGH);
  Object.assign(el, {
    setPointerCapture() {},
    releasePointerCapture() {},
    hasPointerCapture: () => false,
  });
  document.body.append(el);
  const camera = new PerspectiveCamera(35, 1, 1, 10_000);
  orbit = new Orbit(camera, el, moved);
  controls = new Navigation(orbit);
  stand(1);
  // Forgets calls from the setup, so that a test counts only its own.
  moved.mockClear();
});
afterEach(() => controls.dispose());

const stand = (phi: number, theta = 0.3) =>
  place(orbit.camera, orbit.target, { r: 100, phi, theta });
const now = () => sphereOf(orbit.camera, orbit.target);

const BUTTONS = { left: 0, middle: 1, right: 2 };
function pointer(type: string, x: number, y: number, button: keyof typeof BUTTONS, more = {}) {
  const event = { clientX: x, clientY: y, button: BUTTONS[button], pointerId: 1, ...more };
  orbit.el.dispatchEvent(new PointerEvent(type, event));
}
/**
 * Sent to the document, because that is where held keys are followed.
 */
const key = (type: string, name: string) =>
  document.dispatchEvent(new KeyboardEvent(type, { key: name }));
function wheel(more: WheelEventInit) {
  // Only a cancelable event can show in `defaultPrevented` whether it was taken. The pointer is in
  // the middle of the view unless told otherwise.
  const event = new WheelEvent("wheel", { cancelable: true, clientX: 500, clientY: 500, ...more });
  orbit.el.dispatchEvent(event);
  return event;
}
const preset = (name: string) => PRESETS.find((one) => one.name === name) ?? presetOf(0);

test("a drag as long as the view is high turns it once round what is under the pointer", () => {
  const pivot = new Vector3(20, 10, 5);
  const marks: unknown[] = [];
  orbit.pointAt = () => pivot;
  controls.turning = (at) => marks.push(at);
  const away = orbit.camera.position.distanceTo(pivot);
  const from = orbit.camera.position.clone();
  pointer("pointerdown", 0, 0, "right");
  // A quarter of the height is a quarter turn: `theta` goes from 0.3 to 0.3 - π/2, about -1.27.
  pointer("pointermove", HIGH / 4, 0, "right");
  expect(orbit.camera.position.distanceTo(pivot)).toBeCloseTo(away);
  expect(now()).toMatchObject({ theta: expect.closeTo(0.3 - Math.PI / 2), phi: expect.closeTo(1) });
  pointer("pointermove", HIGH, 0, "right");
  pointer("pointerup", HIGH, 0, "right");
  expect(orbit.camera.position.distanceTo(from)).toBeCloseTo(0);
  // The pivot is told once for the whole drag, not at each move, and its end is told as undefined.
  expect(marks).toEqual([pivot, undefined]);
});

test("however fast it is turned, the picture never turns over, and it leaves the vertical again", () => {
  // One start heads for the view from straight above, the other for the one from straight below.
  for (const [start, way] of [
    [0.4, 1],
    [Math.PI - 0.4, -1],
  ] as const) {
    stand(start);
    for (let i = 0; i < 9; i++) {
      // 30 pixels are about 0.19, so the third step would already pass the vertical from 0.4 away.
      orbit.turn(0, way * 30, new Vector3(5, 5, 0));
      const { phi, theta } = now();
      // Tipping over would throw `theta` round by half a turn.
      expect(theta).toBeCloseTo(0.3, 3);
      expect(Math.min(phi, Math.PI - phi)).toBeGreaterThanOrEqual(0.01);
    }
  }
  // Nearer the vertical than the 0.01 at which turning stops: one pixel away from it must still
  // count in full, giving about 0.0064, and not jump to the limit.
  stand(0.0001);
  orbit.turn(0, -1, new Vector3(5, 5, 0));
  expect(now().phi).toBeCloseTo(0.0001 + (2 * Math.PI) / HIGH);
});

test("the keys say what a drag does, also while it goes on, until the window loses them", () => {
  controls.setPreset(preset("Fusion"));
  pointer("pointerdown", 0, 0, "middle");
  pointer("pointermove", 10, 0, "middle");
  expect(now().theta).toBeCloseTo(0.3);
  // Shift comes in the middle of the drag: these ten pixels turn by about 0.063, to near 0.237,
  // while the ten before left the angle alone.
  pointer("pointermove", 20, 0, "middle", { shiftKey: true });
  const turned = now().theta;
  expect(turned).toBeLessThan(0.29);
  // No drag of this program is done with Alt: it goes on as it was.
  pointer("pointermove", 30, 0, "middle", { altKey: true });
  expect(now().theta).toBeLessThan(turned);
  pointer("pointerup", 30, 0, "middle");

  controls.setPreset(preset("Inventor"));
  const left = () => controls.moveFor(new PointerEvent("pointerdown", { button: 0 }));
  // A pointer event has no flag for F4, so its state can come only from the key events.
  key("keydown", "F4");
  expect([left(), controls.claims(new PointerEvent("pointerdown", { button: 0 }))]).toEqual([
    "turn",
    true,
  ]);
  // No keyup is sent: losing the window alone has to release the key.
  window.dispatchEvent(new Event("blur"));
  expect(left()).toBeUndefined();
});

test("the wheel brings nearer what is under the pointer, which stays there and is never passed", () => {
  orbit.minDistance = 10;
  const at = { clientX: 700, clientY: 300 };
  // 700 and 300 of 1000 pixels are 0.4 right of and 0.4 above the middle in the camera's
  // coordinates, where the wall is looked for again at the end.
  const ray = orbit.ray({ x: 700, y: 300 });
  const forward = orbit.target.clone().sub(orbit.camera.position).normalize();
  // A wall well before what the camera looks at.
  const wall = orbit.camera.position.clone().addScaledVector(ray, 40);
  orbit.pointAt = () => wall;
  const away = () => wall.clone().sub(orbit.camera.position);
  wheel({ deltaY: -100, ...at });
  // One notch of 100 multiplies the distance by 0.95 ** 1.4, about 0.93, so 40 becomes about 37.2.
  expect(away().length()).toBeCloseTo(40 * 0.95 ** 1.4);
  // Without a limit, 61 notches would leave about 0.5 of the 40.
  for (let notch = 0; notch < 60; notch++) wheel({ deltaY: -100, ...at });
  // The limit holds for the depth along the line of sight, not for the longer slanted way to the
  // wall.
  expect(away().dot(forward)).toBeCloseTo(10);
  const seen = wall.clone().project(orbit.camera);
  expect([seen.x, seen.y]).toEqual([expect.closeTo(0.4), expect.closeTo(0.4)]);
  moved.mockClear();
  wheel({ deltaY: -100, ...at });
  // At the limit a further notch changes nothing, so no move is reported either.
  expect(moved).not.toHaveBeenCalled();
  wheel({ deltaY: 100, ...at });
  expect(away().dot(forward)).toBeCloseTo(10 / 0.95 ** 1.4);
});

test("a pinch comes as a wheel with Control, which counts only while the key is up", () => {
  // The flag is set but no key was pressed, which marks a pinch: its 10 counts as much as 100 of a
  // wheel.
  expect(wheel({ deltaY: 10, ctrlKey: true }).defaultPrevented).toBe(true);
  const pinched = now().r;
  expect(pinched).toBeCloseTo(100 / 0.95 ** 1.4);
  key("keydown", "Control");
  wheel({ deltaY: 10, ctrlKey: true });
  // With the key really down the same 10 is a plain wheel step, a tenth as strong in the exponent.
  expect(now().r / pinched).toBeCloseTo(1 / 0.95 ** 0.14);
  controls.enabled = false;
  // While disabled, the event is left to the page.
  expect(wheel({ deltaY: 10 }).defaultPrevented).toBe(false);
});

test("two fingers on a Mac's trackpad turn the view, a mouse's wheel zooms", () => {
  // Ends the one made in `beforeEach` before another follows the same canvas.
  controls.dispose();
  setComputer({ ...facts, platform: "darwin" });
  controls = new Navigation(orbit);
  vi.useFakeTimers();
  const marks: unknown[] = [];
  controls.turning = (at) => marks.push(at !== undefined);
  const did = (more: WheelEventInit, after = 0) => {
    vi.advanceTimersByTime(after);
    const before = now();
    const event = new WheelEvent("wheel", more);
    // `timeStamp` is read-only and would not follow the faked clock, so pauses between events
    // would not show in it.
    Object.defineProperty(event, "timeStamp", { value: Date.now() });
    orbit.el.dispatchEvent(event);
    // Turning keeps the distance to the target; zooming changes it.
    return Math.abs(now().r - before.r) > 1e-6 ? "zoom" : "turn";
  };
  expect(did({ deltaY: 100 })).toBe("zoom");
  // A step that is no whole number tells a trackpad.
  expect(did({ deltaY: 3.5 }, 100)).toBe("turn");
  // Quick swipes have steps like a wheel's.
  expect(did({ deltaY: 100 }, 20)).toBe("turn");
  // So does a sideways part, though 40 alone is a whole number.
  expect(did({ deltaX: 4, deltaY: 40 }, 100)).toBe("turn");
  // Three events in a row are one turn with one mark; only the pause of 200 ms below ends it.
  expect(marks).toEqual([true]);
  vi.advanceTimersByTime(200);
  expect(marks).toEqual([true, false]);
  // Mode 1 counts in lines rather than pixels, and zooms even with so small a step.
  expect(did({ deltaY: 3, deltaMode: 1 }, 100)).toBe("zoom");
  vi.useRealTimers();
});
