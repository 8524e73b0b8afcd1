/*
 * Checks the arithmetic that places tooltips, refusals, menus and search panels in a window of
 * 1000 by 800, and that scrolls a list to a row. Everything goes in and comes out as plain
 * numbers, so no document is needed. The rows of each table try the usual place first, then the
 * edges where another side or a limit takes over.
 */
import { expect, test } from "vitest";
import {
  centreRow,
  menuSide,
  placePanel,
  placeRefusal,
  placeTip,
  pointerBox,
  pressedBox,
  revealRow,
} from "./placement";

const box = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
});
const window = { width: 1000, height: 800 };

// The tip is 80 by 30, so with 8 px kept free its left is at most 912 and its top at most 762.
// Under the first box: 450 - 40 = 410 and 120 + 6 = 126.
test.each([
  ["under the middle", box(400, 100, 100, 20), "bottom", { left: 410, top: 126 }],
  ["at the right", box(400, 100, 100, 20), "right", { left: 506, top: 95 }],
  ["no room at the right: under", box(900, 100, 60, 20), "right", { left: 890, top: 126 }],
  ["beside", box(400, 100, 100, 20), "beside", { left: 506, top: 95 }],
  ["beside, no room at the right: left", box(900, 100, 60, 20), "beside", { left: 814, top: 95 }],
  ["beside, no room at either: above", box(40, 100, 920, 20), "beside", { left: 460, top: 64 }],
  ["above", box(400, 100, 100, 20), "top", { left: 410, top: 64 }],
  ["no room above: under", box(400, 20, 100, 20), "top", { left: 410, top: 46 }],
  ["at the bottom edge: above", box(400, 770, 100, 20), "bottom", { left: 410, top: 734 }],
  [
    "neither at the right nor below: above",
    box(950, 770, 40, 20),
    "right",
    { left: 912, top: 734 },
  ],
  ["no room anywhere: pulled up", box(0, 10, 40, 770), "bottom", { left: 8, top: 762 }],
  ["by the pointer", pointerBox({ x: 300, y: 200 }), "bottom", { left: 260, top: 224 }],
] as const)("a tooltip %s", (_, anchor, side, place) => {
  expect(placeTip(anchor, { width: 80, height: 30 }, window, side)).toEqual(place);
});

// The bubble is 200 by 60. Near the right edge the control's middle is 985 and the bubble stops at
// 792; the arrow would stand at 193, but is held 14 px from the end, at 186.
test.each([
  ["under its control", box(400, 100, 100, 20), { left: 350, top: 128, below: true, arrow: 100 }],
  ["near the right edge", box(974, 100, 22, 22), { left: 792, top: 130, below: true, arrow: 186 }],
  ["near the bottom", box(400, 740, 100, 20), { left: 350, top: 672, below: false, arrow: 100 }],
  ["no room", box(400, 40, 100, 740), { left: 350, top: 732, below: true, arrow: 100 }],
  ["under the press", pressedBox({ x: 5, y: 5 }), { left: 8, top: 31, below: true, arrow: 14 }],
  [
    "over a press near the bottom",
    pressedBox({ x: 400, y: 740 }),
    { left: 300, top: 654, below: false, arrow: 100 },
  ],
])("a refusal: %s", (_, anchor, place) => {
  expect(placeRefusal(anchor, { width: 200, height: 60 }, window)).toEqual(place);
});

// 808 + 192 is exactly 1000 and still fits; one pixel more does not.
test("a menu stands on its button's right edge where it would leave the window", () => {
  expect([menuSide(808, 192, 1000), menuSide(809, 192, 1000)]).toEqual(["left", "right"]);
});

// Rows name only the fields they are about. A button ending at 528 leaves 800 - 528 - 12 = 260
// below, just enough to open downwards. In the small window neither side has 120 px, and the least
// height holds all the same.
test.each([
  [
    "downwards",
    box(100, 100, 200, 22),
    window,
    { left: 100, width: 340, top: 126, maxHeight: 380 },
  ],
  ["as wide as its button", box(100, 100, 400, 22), window, { width: 400 }],
  ["inside the window", box(800, 100, 500, 22), window, { left: 552, width: 440 }],
  ["upwards", box(100, 600, 200, 22), window, { bottom: 204, maxHeight: 380 }],
  ["260 px below are enough", box(100, 506, 200, 22), window, { top: 532, maxHeight: 260 }],
  [
    "a small window",
    box(50, 100, 90, 22),
    { width: 300, height: 200 },
    { left: 8, width: 284, maxHeight: 120 },
  ],
])("a search panel %s", (_, button, size, place) => {
  expect(placePanel(button, size)).toMatchObject(place);
});

test("a list scrolls just far enough to show a row", () => {
  const list = { scrollTop: 100, height: 200, content: 1000 };
  // Rows from 100 to 300 are in sight. One at 50 is scrolled to its top, one at 150 moves nothing,
  // and one ending at 310 needs 310 - 200 = 110.
  const at = (top: number) => revealRow({ top, height: 20 }, list, undefined);
  expect([at(50), at(150), at(290)]).toEqual([50, 100, 110]);
  expect(revealRow({ top: 30, height: 20 }, list, "first")).toBe(0);
  expect(revealRow({ top: 970, height: 20 }, list, "last")).toBe(800);
  // A row ending at exactly 200 is seen without scrolling. The other has its middle at 510, less
  // half the list's height: 410.
  expect([
    centreRow({ top: 180, height: 20 }, 200),
    centreRow({ top: 500, height: 20 }, 200),
  ]).toEqual([0, 410]);
});
