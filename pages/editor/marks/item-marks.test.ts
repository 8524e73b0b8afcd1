// @vitest-environment jsdom
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { BedItemSchema, MarkPlaceSchema } from "../../../protocol";
import { marksOf } from "../engine-calls/marks";
import { ItemMarks } from "./item-marks.svelte";

// Vitest lifts this above the imports, so ItemMarks gets the mocked marksOf as well.
vi.mock("../engine-calls/marks");

type Init = MessageInitShape<typeof BedItemSchema>;
const item = (id: string, more: Init = {}) =>
  create(BedItemSchema, { id, engrave: true, uid: id, ...more } as Init);
const place = (x: number) => create(MarkPlaceSchema, { x, capHeight: 3.5 });
/**
 * Without `x` the mark has no place, as when no face had room for it. The id "" makes it the
 * part's engraved id.
 */
const mark = (id: string, x?: number) => ({
  ...{ id, uid: id === "", text: "", width: 9, height: 4, face: "top", problem: "" },
  ...(x !== undefined && { place: place(x) }),
});

/**
 * Filled by the default answer alone: calls answered by a `Once` mock leave no entry here.
 */
let asked: string[][];
beforeEach(() => {
  asked = [];
  vi.mocked(marksOf).mockImplementation(async (items) => {
    asked.push(items.map(({ id }) => id));
    return new Map(items.map(({ id }) => [id, [mark("", 1), mark("t")]]));
  });
});
/**
 * A timer runs after the promise callbacks already queued, so answers given at once have been kept
 * by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test("marks are asked for once, and again only for parts whose marks may differ", async () => {
  const marks = new ItemMarks();
  const [a, b, bare] = [item("a"), item("b"), item("bare", { engrave: false })];
  marks.want([a, b, bare]);
  // Nothing has been answered yet: a and b are held back because they are being asked for with the
  // same key, and the bare part is known without asking.
  marks.want([a, b, bare]);
  await settled();
  // The placement is no part of the key, so a keeps its marks; b's new rotation changes its key
  // and it alone is asked for again.
  const moved = { ...a, placement: { x: 5 } as never };
  marks.want([moved, { ...b, rotation: { x: 1, y: 0, z: 0, w: 0 } as never }, bare]);
  await settled();
  expect(asked).toEqual([["a", "b"], ["b"]]);
  // One without a place is not drawn.
  expect(marks.shapes([a, bare])).toMatchObject([{ item: "a", uid: true, box: { w: 9, h: 4 } }]);
});

test("a mark that was moved stays there whatever the engine still answers of before", async () => {
  const marks = new ItemMarks();
  marks.want([item("a")]);
  await settled();
  marks.want([item("a", { engravePlace: place(5) })]);
  // Comes while the answer for x = 5 is still due, and makes that answer void. Going from cap
  // height 3.5 to 7 doubles the box from 9 × 4 to 18 × 8.
  marks.moved("a", "", { ...place(7), capHeight: 7 });
  await settled();
  expect(marks.of("a")[0]).toMatchObject({ place: { x: 7 }, width: 18, height: 8 });
  // The edit was refused: the part is as it was, and so is its mark.
  marks.want([item("a")]);
  // A moved mark is kept under an empty key, which no part's key equals, so even the unchanged
  // part is asked for again.
  await settled();
  expect(marks.of("a")[0]).toMatchObject({ place: { x: 1 }, width: 9 });
});

test("an answer that was overtaken is not kept", async () => {
  const marks = new ItemMarks();
  let answer = (_: ReturnType<typeof marksOf>) => {};
  vi.mocked(marksOf).mockReturnValueOnce(
    new Promise((resolve) => {
      // Holds the answer back until the part has been wanted a second time, now without its
      // engraving.
      answer = resolve;
    }),
  );
  marks.want([item("a")]);
  marks.want([item("a", { engrave: false })]);
  answer(Promise.resolve(new Map([["a", [mark("", 1)]]])));
  await settled();
  expect(marks.of("a")).toEqual([]);
});

test("marks that could not be had are asked for again as long as their parts are on view", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const marks = new ItemMarks();
  // Two failures in a row, a rejection and then an answer that lacks the part, must both lead to
  // another try.
  vi.mocked(marksOf).mockRejectedValueOnce(new Error("stopped"));
  // The part's file is not to be had.
  vi.mocked(marksOf).mockResolvedValueOnce(new Map());
  marks.want([item("a")]);
  // The tries come at 0, 5 and 10 seconds: at 9 two have failed, and the next 9 seconds take in
  // the third, which succeeds.
  await vi.advanceTimersByTimeAsync(9000);
  expect(marks.of("a")).toEqual([]);
  await vi.advanceTimersByTimeAsync(9000);
  expect([marks.of("a").length, asked]).toEqual([2, [["a"]]]);

  vi.mocked(marksOf).mockRejectedValueOnce(new Error("stopped"));
  const stop = marks.want([item("b")]);
  // Stopped before the rejection is handled, so the part is no longer wanted by then and no timer
  // is set.
  stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked).toHaveLength(1);
});

test("more parts than are kept are all known while they are on view", async () => {
  const marks = new ItemMarks();
  const many = Array.from({ length: 700 }, (_, i) => item(`${i}`));
  for (let times = 0; times < 3; times++) {
    marks.want(many);
    await settled();
  }
  expect(asked).toHaveLength(1);
  marks.want([item("new")]);
  await settled();
  // With only "new" on view the 701 known parts shrink to 512: the 189 kept longest ago go, "0" to
  // "188", and "699" stays.
  expect([marks.known.size, marks.of("new").length, marks.of("699").length]).toEqual([512, 2, 2]);
});
