/*
 * Checks how registry data turns into badges for parts on a bed and on a sliced plate, and into
 * the list of parts with a newer version. The shared items cover a current part and an outdated
 * one; strangers, unmarked parts and repeats are added to show what is left out or merged.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedItemSchema, RegistryState, SlicePartSchema } from "../../protocol";
import { behind, itemBadges, sliceBadges } from "./badges";

const item = (init: MessageInitShape<typeof BedItemSchema>) => create(BedItemSchema, init);
const { KNOWN, UNKNOWN, CHANGED } = RegistryState;

const bracket = item({
  entryId: "b",
  name: "bracket.left.stl",
  registration: { state: KNOWN, versionMark: "V2", codeMark: "K7", variant: "long" },
});
const old = item({
  entryId: "o",
  name: "lid.3mf",
  registration: {
    state: KNOWN,
    codeMark: "K1",
    versionMark: "V1",
    versionMessage: "Thicker",
    behind: true,
    newestMark: "V3",
    newestMessage: "With a hinge",
  },
});

test("parts the registry knows have badges, those with a newer version first", () => {
  // These have a mark and count as behind, yet their state is not KNOWN, so they get neither a
  // badge nor a line in the list.
  const strangers = [UNKNOWN, CHANGED].map((state) =>
    item({ name: "x", registration: { state, versionMark: "V9", behind: true } }),
  );
  const unmarked = item({ name: "y", registration: { state: KNOWN } });
  const items = [bracket, ...strangers, unmarked, item({ name: "z" }), old, bracket];
  // The outdated lid comes first although it stands near the end of the items, and the bracket
  // that is there twice gives one badge.
  expect(itemBadges(items)).toEqual([
    { label: "V1 K1", tone: "orange", tip: "lid. Thicker. V3 is newer: With a hinge" },
    { label: "V2 K7", tone: "neutral", tip: "bracket.left, long" },
  ]);
  // The lid is now there twice with the same entry id and is still listed once.
  expect(behind([...items, old])).toEqual([
    { name: "lid", words: "V1 here, V3 is newer: With a hinge" },
  ]);
});

test("a sliced plate's badges tell the copies, and parts without marks have none", () => {
  const parts = [
    { name: "lid", copies: 3, codeMark: "K1" },
    { name: "box", copies: 1, versionMark: "V2" },
    { name: "pot", copies: 2 },
  ].map((part) => create(SlicePartSchema, part));
  // The count is shown only above one copy, and the pot has no mark to make a label from.
  expect(sliceBadges(parts).map(({ label, tip }) => [label, tip])).toEqual([
    ["K1", "3 × lid"],
    ["V2", "box"],
  ]);
});
