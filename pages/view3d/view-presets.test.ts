/*
 * Checks how held keys select a move: they are compared as a set, Ctrl merges with Command off a
 * Mac, and unmatched swipes or ids have fallbacks.
 */
import { expect, test } from "vitest";
import type { ViewControls } from "../../protocol";
import { dragOf, PRESETS, presetOf, swipeOf } from "./view-presets";

/**
 * A misspelt name silently gives the first preset.
 */
const preset = (name: string) => PRESETS.find((one) => one.name === name) ?? presetOf(0);

test("keys match as a set, and off a Mac one Ctrl key is both", () => {
  const fusion = preset("Fusion");
  expect(dragOf(fusion, "middle", ["shift", "ctrl"], true)).toBe("zoom");
  const sketchup = preset("SketchUp");
  // Off a Mac the entry's "ctrl" and "command" collapse into one key; on a Mac both must be held.
  expect(dragOf(sketchup, "left", ["command"], false)).toBe("turn");
  expect(dragOf(sketchup, "left", ["command"], true)).toBeUndefined();
  expect(dragOf(preset("Onshape"), "right", ["shift"], true)).toBeUndefined();
});

test("a swipe with keys the preset does not name is a bare one", () => {
  expect(swipeOf(preset("Fusion"), ["alt"], true)).toBe("pan");
  // Without even a bare entry the last resort is zoom.
  expect(swipeOf({ ...preset("Fusion"), swipes: [] }, [], true)).toBe("zoom");
});

test("Alt with the left button stands in for the middle one", () => {
  const solidworks = preset("SolidWorks");
  expect(dragOf(solidworks, "left", ["shift", "alt"], true)).toBe("zoom");
  // Three middle drags plus their three Alt copies.
  expect(solidworks.drags).toHaveLength(6);
});

test("an unknown choice is the first preset", () => {
  expect(presetOf(99 as ViewControls).name).toBe("Onshape");
});
