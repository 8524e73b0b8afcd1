/*
 * Checks `newerParts` against a small library: which parts it names, and in which words.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedItemSchema, EntrySchema } from "../../../protocol";
import { newerParts } from "./newer-parts";

test("a plate tells of parts with a newer revision, or changed where they were taken", () => {
  const entry = (id: string, number: number, changed = false) =>
    create(EntrySchema, { id, latest: { number }, onshape: {}, update: { changed } });
  const library = [entry("new", 2), entry("old", 3), entry("changed", 1, true), entry("off", 9)];
  const item = (entryId: string, revisionNumber: number) =>
    create(BedItemSchema, { entryId, name: `${entryId}.stl`, revisionNumber });
  // Of the two copies of `old` the lower revision counts, so 1 is compared with 3 and the part is
  // told of once; `new` has 2 of 2 and stays out.
  const items = [item("new", 2), item("old", 3), item("old", 1), item("changed", 1)];
  expect(newerParts(items, library)).toEqual([
    { name: "old", words: "revision 1 here, 3 in the Library" },
    { name: "changed", words: "This part has changed in Onshape since quarn brought it in" },
  ]);
});
