/*
 * Runs the picking functions on eight items, "a" to "h", and compares each result as a short
 * string. The functions return picks without changing the old ones, so a test can chain clicks or
 * keys by feeding each result into the next call.
 */
import { expect, test } from "vitest";
import { band, how, swept } from "./band";
import { all, arrow, click, keepDrawn, none, one, type Picks, target } from "./picks";

const order = [..."abcdefgh"].map((id) => ({ id }));
const plain = { command: false, shift: false };
const command = { command: true, shift: false };
const shift = { command: false, shift: true };
/** The picked items in the order they were added, then focus and anchor. */
const said = ({ picked, focus = "-", anchor = "-" }: Picks) =>
  `${[...picked].join("")} ${focus}${anchor}`;

test("clicks pick one, toggle one, or run from the anchor, which may be picked no more", () => {
  const pressed = (...clicks: [string, typeof plain][]) =>
    said(clicks.reduce((picks, [id, held]) => click(picks, id, order, held), none));
  expect(pressed(["c", shift])).toBe("c cc");
  expect(pressed(["b", plain], ["b", command])).toBe(" -b");
  expect(pressed(["b", plain], ["d", command], ["b", command])).toBe("d db");
  // The second press on "b" unpicks it but leaves the anchor there, so Shift runs from "b" to "c".
  // Without Command the run replaces the rest, and "d" goes.
  expect(pressed(["b", plain], ["d", command], ["b", command], ["c", shift])).toBe("bc cb");
  expect(pressed(["g", plain], ["b", command], ["d", { command: true, shift: true }])).toBe(
    "gbcd db",
  );
  // The one after it is nearer than the one ahead of it.
  expect(pressed(["c", plain], ["e", command], ["d", command], ["d", command])).toBe("ce ed");
});

test("arrow keys step through lines and stop at the ends", () => {
  const step = (key: string, from: string | undefined) => target(key, from, order, 3);
  // With three to a line, down from "b" is place 1 + 3, which is "e"; from "g" it would be 9, past
  // the end.
  expect([
    step("ArrowDown", undefined),
    step("ArrowDown", "b"),
    step("ArrowDown", "g"),
    step("ArrowUp", "b"),
    step("ArrowLeft", "b"),
    step("Home", "b"),
  ]).toEqual(["a", "e", undefined, undefined, "a", undefined]);
  const run = ["ArrowDown", "ArrowDown", "ArrowUp"].reduce(
    (picks, key) => arrow(picks, key, order, 1, shift),
    click(one("c"), "h", order, command),
  );
  // Both downs at "h" change nothing. The up then runs from the anchor "h" to "g" and drops "c".
  expect(said(run)).toBe("gh gh");
  expect(said(arrow(one("c"), "ArrowDown", order, 1, shift))).toBe("cd dc");
});

test("everything is picked with the focus where it was", () => {
  expect([said(all(one("c"), order.slice(0, 4))), said(all(none, order.slice(0, 2)))]).toEqual([
    "cabd cc",
    "ab aa",
  ]);
  expect(said(all(none, []))).toBe(" --");
});

test("what is not drawn any more is not picked; nothing new comes of it where all is drawn", () => {
  const picks = { picked: new Set("bdg"), focus: "d", anchor: "a" };
  expect(keepDrawn(picks, order)).toBe(picks);
  // "d" had the focus and is gone, so the first picked item still drawn gets it; the anchor "a" is
  // drawn and stays, though it is not picked.
  expect(said(keepDrawn(picks, order.toSpliced(3, 1)))).toBe("bg ba");
  expect(said(keepDrawn(picks, order.slice(4)))).toBe("g gg");
  expect(said(keepDrawn(picks, []))).toBe(" --");
});

test("a rubber band picks, adds or flips what it touches", () => {
  const boxes = order.map(({ id }, i) => ({ id, x: 0, y: i * 10, w: 50, h: 10 }));
  const before = { picked: new Set("ac"), focus: "a", anchor: "a" };
  // Drawn upwards from within "d" to the edge between "a" and "b".
  const touched = swept(boxes, { x0: 60, y0: 35, x1: 20, y1: 10 });
  // "a" ends at 10, just where the band does, and still counts as touched.
  expect(touched).toEqual({ hit: ["a", "b", "c", "d"], from: "d", to: "a" });
  const drawn = (held: typeof plain, from = touched) => said(band(before, from, how(held), order));
  // With Command, "a" and "c" were picked and go, while "b" and "d" come in.
  expect([drawn(plain), drawn(shift), drawn(command)]).toEqual(["acbd ad", "acbd ad", "bd bd"]);
  const nothing = swept(boxes, { x0: 60, y0: 0, x1: 70, y1: 90 });
  expect([drawn(plain, nothing), drawn(command, nothing)]).toEqual([" --", "ac aa"]);
});
