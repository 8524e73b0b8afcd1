/*
 * Checks where the panel is placed, how it is resized and when a click on its icon shows it. The
 * first two tests call pure functions with plain rectangles. The last drives makePanel and
 * togglePanel through one fake window, whose visibility and blur listener outlive a single call,
 * so its steps depend on their order.
 */
import { expect, test, vi } from "vitest";
import { fitted, makePanel, panelPlace, togglePanel, trayCorner } from "./panel";

/**
 * The mock factories run before the rest of this module, so what they hand out has to be hoisted
 * with them.
 */
const window = vi.hoisted(() => {
  let isVisible = false;
  let blurred = () => {};
  return {
    show: () => (isVisible = true),
    hide: () => (isVisible = false),
    isVisible: () => isVisible,
    on: (_event: "blur", hear: () => void) => (blurred = hear),
    blur: () => blurred(),
    getBounds: () => ({ height: 320 }),
    setVisibleOnAllWorkspaces() {},
    setPosition() {},
    focus() {},
  };
});
vi.mock("electron", () => ({
  screen: { getDisplayNearestPoint: () => ({ workArea: area }) },
}));
vi.mock("./analytics", () => ({ track: () => {} }));
vi.mock("./page-windows", () => ({
  makePage: () => ({ window, load() {} }),
  pageWindow: () => window,
  plainBackground: () => "",
  tell() {},
}));

const area = { x: 0, y: 25, width: 1440, height: 875 };
const icon = (x: number, y: number) => ({ x, y, width: 24, height: 24 });
/** Of a screen whose top edge lies there. */
const corner = (y: number) => trayCorner({ bounds: { ...area, y }, workArea: area });

// For the icon at x 700 the middle is 712, and half the panel's 360 less gives 532. At the right
// edge x stops at 1440 - 360 - 8 = 1072.
test.each([
  ["under an icon in the menu bar", icon(700, 0), { x: 532, y: 28, anchor: "top" }],
  ["over an icon in a task bar", icon(700, 900), { x: 532, y: 576, anchor: "bottom" }],
  ["8 px from the right edge", icon(1410, 0), { x: 1072, y: 28, anchor: "top" }],
  ["8 px from the left edge", icon(0, 0), { x: 8, y: 28, anchor: "top" }],
  ["within the work area", icon(700, -40), { x: 532, y: 25, anchor: "top" }],
  ["in the corner of a bar at the top", corner(0), { x: 1072, y: 29, anchor: "top" }],
  ["in the corner of a bar at the bottom", corner(25), { x: 1072, y: 576, anchor: "bottom" }],
])("the panel stands %s", (_where, at, place) => {
  expect(panelPlace(at, area, 320)).toEqual(place);
});

test("the panel grows away from its icon, within its limits", () => {
  const bounds = { x: 10, y: 500, width: 360, height: 320 };
  expect(fitted(bounds, "top", 400.4)).toEqual({ ...bounds, height: 400 });
  // The bottom edge stays at 500 + 320 = 820, so the capped height of 560 puts the top at 260.
  expect(fitted(bounds, "bottom", 900)).toEqual({ ...bounds, y: 260, height: 560 });
  expect(fitted(bounds, "bottom", 100)).toEqual({ ...bounds, y: 660, height: 160 });
});

test("the click that hid the panel leaves it hidden, and a later one shows it", () => {
  vi.useFakeTimers();
  makePanel();
  const click = () => togglePanel(icon(700, 0));
  click();
  window.blur();
  click();
  expect(window.isVisible()).toBe(false);
  // Whatever becomes of the time of day.
  vi.setSystemTime(Date.now() - 3_600_000);
  // The lock holds only below 300 ms, so exactly 300 is enough.
  vi.advanceTimersByTime(300);
  click();
  expect(window.isVisible()).toBe(true);
  vi.useRealTimers();
});
