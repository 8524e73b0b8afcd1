/*
 * Checks the wording of mouse and trackpad gestures on and off a Mac, both as a full table and as
 * a one-line hint.
 */
import { expect, test } from "vitest";
import { PRESETS, presetOf } from "./view-presets";
import { tableOf, viewHint } from "./view-words";

const preset = (name: string) => PRESETS.find((one) => one.name === name) ?? presetOf(0);
/**
 * The rows come in the order turn, pan, zoom.
 */
const rows = (name: string, mac: boolean) =>
  tableOf(preset(name), mac).map(({ mouse, trackpad }) => [mouse, trackpad]);

test("the ways to move a view are named as the keys are on this computer", () => {
  // Off a Mac the preset's own swipes are left out, and a two-finger scroll is listed as zoom.
  expect(rows("Onshape", false)).toEqual([
    ["Right-drag", "Two-finger click and drag"],
    ["Middle-drag or Ctrl + right-drag", "Ctrl + two-finger click and drag"],
    ["Scroll", "Two-finger scroll or pinch"],
  ]);
  expect(rows("SolidWorks", true)).toEqual([
    ["Middle-drag", "Two-finger scroll or Option + drag"],
    ["⌘ + middle-drag", "Shift + two-finger scroll or Option + ⌘ + drag"],
    ["Shift + middle-drag or scroll", "Pinch or Option + Shift + drag"],
  ]);
  // Off a Mac two of its keys are one.
  expect(rows("Blender", false)[2]?.[1]).toBe("Two-finger scroll, pinch or Ctrl + Alt + drag");
});

test("the hint names the first way of each", () => {
  // Inventor also turns with F4 and zooms by scrolling, but the hint takes only the first way
  // listed for each move.
  expect(viewHint(preset("Inventor"), true)).toBe(
    "Shift + middle-drag turns the view · middle-drag pans · F3 + left-drag zooms",
  );
});
