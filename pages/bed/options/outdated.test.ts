/*
 * Checks which library entries are told of as outdated for the parts on a bed, and with which
 * badges, in the order of the entries.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedItemSchema, EntrySchema } from "../../../protocol";
import { outdatedParts } from "./outdated";

test("a bed tells of parts that have a newer revision, or have changed where they were taken", () => {
  const entry = (id: string, number: number, changed = false) =>
    create(EntrySchema, { id, latest: { number }, onshape: {}, update: { changed } });
  // "off" is on no bed item, so its revision 9 must not matter.
  const entries = [entry("new", 2), entry("old", 3), entry("changed", 1, true), entry("off", 9)];
  // "old" lies there at revisions 3 and 1, and the lower one counts. "changed" is at its latest
  // revision, so only its source gives a badge.
  const items = [
    ["new", 2],
    ["old", 3],
    ["old", 1],
    ["changed", 1],
  ].map(([entryId, revisionNumber]) =>
    create(BedItemSchema, { entryId: String(entryId), revisionNumber: Number(revisionNumber) }),
  );
  const told = outdatedParts(items, entries).map(({ entry, badges }) => [
    entry.id,
    ...badges.map(({ label }) => label),
  ]);
  expect(told).toEqual([
    ["old", "Revision 1 of 3"],
    ["changed", "Update"],
  ]);
});
