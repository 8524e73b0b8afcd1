// @vitest-environment jsdom
import { beforeEach, expect, test } from "vitest";
import { growth, keyTravel, PaneSize } from "./pane-size.svelte";

/**
 * Each call builds a new PaneSize, whose constructor reads storage, so a second call stands for a
 * later run.
 */
const pane = (limits = {}) =>
  new PaneSize("bed.parts", () => ({ size: 300, min: 200, max: 500, ...limits }));
const kept = () => localStorage.getItem("mac.pane.bed.parts");

beforeEach(() => {
  localStorage.clear();
});

test.each([
  ["", 300],
  ["0", 300],
  ["-40", 300],
  ["wide", 300],
  ["420", 420],
  ["900", 500],
])("a kept size of %j shows as %i", (text, size) => {
  localStorage.setItem("mac.pane.bed.parts", text);
  expect(pane().shown).toBe(size);
  // Reading `shown` applies the limits without writing: 900 shows as 500 but stays stored as it
  // was.
  expect(kept()).toBe(text);
});

test("a chosen size lasts until it is forgotten", () => {
  const first = pane();
  first.try(350);
  expect(kept()).toBeNull();
  // Rounded before it is stored, so the next pane reads 350.
  first.keep(350.4);
  expect(pane().shown).toBe(350);
  first.forget();
  expect(first.shown).toBe(300);
  expect(pane().shown).toBe(300);
});

test("arrow keys move the border, not the size", () => {
  const travel = keyTravel("left", "ArrowLeft", true);
  // The travel is -64 and the growth at a left edge -1, so the pane gets 64 larger.
  expect((travel ?? 0) * growth("left")).toBe(64);
  expect((keyTravel("right", "ArrowLeft", false) ?? 0) * growth("right")).toBe(-16);
  expect((keyTravel("top", "ArrowUp", false) ?? 0) * growth("top")).toBe(16);
  expect(keyTravel("left", "ArrowUp", false)).toBeUndefined();
});
