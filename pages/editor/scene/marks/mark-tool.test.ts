// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type MarkPlace, MarkPlaceSchema } from "../../../../protocol";
import type { MarkShape } from "../../marks/item-marks.svelte";
import { openScene, part, plate } from "../test-scene";

// jsdom has no WebGL, so the context is a stub that draws nothing; the tests read the scene's
// objects and the reports instead.
vi.mock("../../../view3d/context", () => ({
  openContext: () => ({ use: () => () => {}, draw() {} }),
}));

let at: Awaited<ReturnType<typeof openScene>>;
beforeEach(async () => {
  // Turned, so that the view's ways are not the part's.
  at = await openScene([plate("A", part("cube", 50, 50, { yaw: 90 }))]);
});
afterEach(() => at.scene.dispose());

/** On the top of a cube of 20 mm: 8 × 4 mm, from its own x and y on. */
function mark(id: string, x: number, y: number, more: Partial<MarkShape> = {}): MarkShape {
  // With u along x and the normal along z, a and b on the face run along the part's own x and y.
  const place = create(MarkPlaceSchema, { x, y, z: 20, uX: 1, normalZ: 1, capHeight: 4 });
  return {
    item: "cube",
    id,
    uid: !id,
    text: "AB",
    problem: "",
    place,
    box: { w: 8, h: 4 },
    ...more,
  };
}
const top = (x: number, y: number) => at.seen("cube", x, y, 20);
const cursor = () => at.view.canvas.style.cursor;
/** Where the marks are drawn, in the part's own frame. */
const drawn = () =>
  at
    .meshOf("cube")
    .children.filter(({ type }) => type === "Group")
    .map(({ matrix }) => [12, 13, 14].map((i) => Math.round(10 * (matrix.elements[i] ?? 0)) / 10));
/**
 * Places are rounded to tenths, as they come back from the screen through a ray; the cap height is
 * compared as it was told.
 */
const told = () =>
  at.told.mark.mock.calls.map(([item, id, uid, { x, y, capHeight }]) => {
    const [a, b] = [x, y].map((mm) => Math.round(mm * 10) / 10);
    return [item, id, uid, a, b, capHeight];
  });

test("a mark is carried over its face and stops at the edge, and its part stays", () => {
  at.scene.setMarks([mark("text", 3, 3)]);
  // The box begins at x = 3, and 0.3 mm beside it is still within the 0.4 mm that a press is
  // allowed.
  at.hover(top(2.7, 5));
  expect(cursor()).toBe("grab");
  at.press(top(5, 5));
  at.move(top(7, 7));
  // Carried by 2 mm both ways from (3, 3), and drawn 0.1 mm above the top at z = 20.
  expect(drawn()).toEqual([[5, 5, 20.1]]);
  expect(at.told.mark).not.toHaveBeenCalled();
  // What the page says meanwhile does not take it out of the hand.
  at.scene.setMarks([mark("text", 3, 3)]);
  expect(drawn()).toEqual([[5, 5, 20.1]]);
  // The far edge stops it at 20 - 4 - 1.53 = 14.47. Seven halvings of the 53 mm from y = 5 to y =
  // 58 leave steps of about 0.41 mm, so it may stop that much short, which the tolerance of half a
  // millimetre below allows for.
  at.move(top(7, 60));
  at.release(top(7, 60));
  // 1.53 mm around it stay clear.
  expect(told()).toEqual([["cube", "text", false, 5, expect.closeTo(14.3, 0), 4]]);
  expect(drawn()).toEqual([[5, told()[0]?.[4], 20.1]]);
  expect(at.told.change).not.toHaveBeenCalled();
});

test.each(["", "version", "codes"])(
  "a press on what quarn cuts by itself (%j) is for the part, unless that is outlined",
  (id) => {
    at.scene.setMarks([mark(id, 3, 3)]);
    // Both counts run on through the test: [1, 0], then [1, 1], then [2, 1] mean that the part,
    // the mark and the part again were dragged.
    const dragged = () => {
      at.press(top(5, 5));
      at.move(top(7, 7));
      at.release(top(7, 7));
      return [at.told.change.mock.calls.length, told().length];
    };
    expect(dragged()).toEqual([1, 0]);
    at.scene.editMark({ item: "cube", id });
    expect(dragged()).toEqual([1, 1]);
    // Until other parts are chosen, too.
    at.scene.setSelection(["cube", "other"]);
    expect(dragged()).toEqual([2, 1]);
  },
);

test("a click chooses the mark on top and its part, and then its corner sizes it", () => {
  at.scene.setMarks([mark("", 3, 3), mark("text", 3, 3)]);
  // Both marks lie in the same place; the later one in the list is taken.
  at.click(top(5, 5));
  expect(at.told.editingMark.mock.calls).toEqual([[{ item: "cube", id: "text" }]]);
  expect([at.scene.chosen, told()]).toEqual([["cube"], []]);
  at.hover(top(11, 7));
  expect(cursor()).toBe("nwse-resize");
  at.press(top(11, 7));
  // From the mark's corner the pointer is at (9.03, 4.5). Along the diagonal of the 8 × 4 box that
  // is (9.03 × 8 + 4.5 × 4) / 80 = 1.128, so the cap height becomes 4 × 1.128 = 4.512, rounded to
  // 4.51 on release.
  at.move(top(12.03, 7.5));
  expect(at.told.marking.mock.lastCall?.[0].cap).toBeCloseTo(4.51);
  at.release(top(12.03, 7.5));
  expect(at.told.marking).toHaveBeenLastCalledWith(undefined);
  expect(told()).toEqual([["cube", "text", false, 3, 3, 4.51]]);
});

test("an outlined mark that is seen small is still carried by its middle", () => {
  at.scene.setMarks([mark("", 3, 3, { box: { w: 2, h: 1 } })]);
  at.scene.editMark({ item: "cube", id: "" });
  // The corner is at (5, 4) and the middle at (4, 3.5). At x = 3.2 and 4 the middle is nearer, at
  // 4.8 and 6 the corner is, and only then does the mark get sized.
  const cursors = [3.2, 4, 4.8, 6].map((x) => {
    at.hover(top(x, 3.5));
    return cursor();
  });
  expect(cursors).toEqual(["grab", "grab", "nwse-resize", "nwse-resize"]);
});

test("Escape puts a mark back, then edits none, then chooses none", () => {
  at.scene.setMarks([mark("text", 3, 3)]);
  at.scene.setSelection(["cube"]);
  at.press(top(5, 5));
  at.move(top(7, 7));
  at.key("Escape");
  at.release(top(7, 7));
  // The single editing report comes from the press; the first Escape only lets go of the mark, and
  // the release after it places nothing.
  expect([drawn(), told(), at.told.editingMark.mock.calls.length]).toEqual([[[3, 3, 20.1]], [], 1]);
  at.key("Escape");
  expect(at.told.editingMark).toHaveBeenLastCalledWith(undefined);
  expect(at.scene.chosen).toEqual(["cube"]);
  at.key("Escape");
  expect(at.scene.chosen).toEqual([]);
});

test("Delete takes off the part that was clicked, also in the middle of its mark", () => {
  at.scene.setMarks([mark("text", 3, 3)]);
  at.click(top(5, 5));
  at.key("Delete");
  expect(at.told.remove.mock.calls).toEqual([[["cube"]]]);
});

test("marks come and go with their parts and their words", () => {
  // Replaces only the given fields of the place, so normalZ has to be set to 0 to turn the mark to
  // the side.
  const lying = (place: Partial<MarkPlace>) =>
    mark("side", 0, 0, { place: { ...mark("", 0, 0).place, ...place } });
  at.scene.setMarks([mark("", 3, 3), lying({ x: 3, y: 0, z: 3, normalY: -1, normalZ: 0 })]);
  expect(drawn()).toEqual([
    [3, 3, 20.1],
    [3, -0.1, 3],
  ]);
  at.scene.setMarks([mark("", 3, 3)]);
  expect(drawn()).toHaveLength(1);
  at.scene.setPlates([plate("A")]);
  // The marks are not set again: the tool still has their shapes and draws them once the part is
  // back.
  at.scene.setPlates([plate("A", part("cube", 50, 50))]);
  expect(drawn()).toEqual([[3, 3, 20.1]]);
});
