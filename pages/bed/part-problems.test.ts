/*
 * Checks how the problems of single parts and of their marks become lines for the user: grouped by
 * need in notes, counted by equal wording in doubts, and one by one for chosen parts. The bed
 * items are shared and some have the same name, so that equal lines come about.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedItemSchema, MarkPlaceSchema } from "../../protocol";
import type { PartProblem } from "../editor/engine-calls/check";
import type { ItemMark } from "../editor/engine-calls/from-engine";
import { doubtsOf, notesOf, troubles } from "./part-problems";

/**
 * The empty placement is still an object, so these parts count as placed and their problems come
 * from the map.
 */
const items = ["Lid 1", "Lid 2", "Jack 3", "Bunny 4", "Bunny 5"].map((text) => {
  const [name = "", id = ""] = text.split(" ");
  return create(BedItemSchema, { id, name: `${name}.stl`, placement: {} });
});
const off: PartProblem = { reason: "is off the plate", needs: "place" };
const open: PartProblem = { reason: "is open", needs: "file" };

test("what helps one part is not proposed for another", () => {
  const notes = notesOf(
    items,
    new Map([
      ["1", off],
      ["3", { reason: "is touching the plate only at corners", needs: "supports" }],
      ["4", open],
      ["5", open],
    ]),
  );
  // Notes follow the fixed order of needs. Both Bunny parts give the same line, which is told once
  // with its count.
  expect(notes.map(({ title, parts }) => [title, parts])).toEqual([
    ["A part is off the plate", ["1"]],
    ["Jack is touching the plate only at corners", ["3"]],
    ["Bunny is open × 2", ["4", "5"]],
  ]);
  const several = notesOf(
    items,
    new Map([
      ["1", off],
      ["2", off],
    ]),
  );
  expect(several[0]?.title).toBe("2 parts cannot print where they are");
});

test("a part without a place is in doubt, whatever the check says", () => {
  // Without a placement the part gets the unplaced reason, even though the map of problems is
  // empty.
  const loose = create(BedItemSchema, { id: "9", name: "Hook.stl" });
  expect(doubtsOf([loose], new Map())).toEqual([
    { line: "Hook has no place on the plate yet", parts: 1 },
  ]);
});

test("words that cannot be cut whole are in doubt, and ids only where a person put them", () => {
  const mark = { width: 9, height: 4, face: "", problem: "No room" };
  const text = { ...mark, id: "a", uid: false, text: "Anna" };
  const id = { ...mark, id: "", uid: true, text: "K7M2P\nLeft" };
  // Part 1 adds nothing: its text has no problem, and its id was put nowhere. Part 2 lacks both,
  // as its id has a place.
  const marks: Record<string, ItemMark[]> = {
    1: [{ ...text, problem: "" }, id],
    2: [text, { ...id, place: create(MarkPlaceSchema) }],
  };
  // The line break in the mark's text becomes a space.
  expect(doubtsOf(items, new Map(), { of: (item) => marks[item] ?? [] })).toEqual([
    { line: "Lid has no room for “Anna”", parts: 1 },
    { line: "Lid has no room for “K7M2P Left”", parts: 1 },
  ]);
});

test("each chosen part says what is wrong with it and what helps", () => {
  const said = troubles(
    items,
    new Map([
      ["1", off],
      ["2", off],
      ["4", open],
    ]),
  );
  const move = "Move it, or arrange the bed: quarn finds each part a place.";
  // Equal troubles are not merged here, so each part keeps its own entry and the help is worded
  // for one.
  expect(said).toEqual([
    { title: "Lid is off the plate", details: [move] },
    { title: "Lid is off the plate", details: [move] },
    { title: "Bunny is open", details: ["No other place helps: it needs another file."] },
  ]);
});
