/*
 * Checks the words that sourceOf gives for where a plate's supports come from: its slice, an
 * estimate, or none at all. The table pairs the state of the bed with what is known of its slice's
 * drawing, and the last test changes only whether the bed's changes are saved.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  BedSchema,
  type ReviewGeometry,
  ReviewGeometrySchema,
  SliceState,
  Supports,
} from "../../../protocol";
import { sourceOf } from "./support-source";

const { READY, FAILED, SLICING, PENDING } = SliceState;
const { TREE, OFF } = Supports;
const bed = (sliceState: SliceState, supports: Supports, more: object = {}) =>
  create(BedSchema, {
    sliceState,
    sliceId: "s",
    items: [{}],
    settings: { supports },
    ...more,
  } as MessageInitShape<typeof BedSchema>);
const read = { summary: { review: { supportsRead: true } } };
const stale = { stale: true };

/**
 * Three cases are kept apart: a drawing with supports, one without, and an entry that holds
 * undefined.
 */
const drawn = create(ReviewGeometrySchema, { supports: [{ points: [0, 0, 0, 1, 1, 1] }] });
const bare = create(ReviewGeometrySchema);
const lost = undefined;
/**
 * Built in local time, so that it reads 4:05 pm in whatever time zone the test runs.
 */
const afternoon = new Date(2025, 2, 3, 16, 5).getTime();

test.each([
  ["Estimate", bed(READY, OFF), []],
  ["From the slice at 4:05 pm", bed(READY, OFF), [drawn]],
  ["From the slice at 4:05 pm: no supports", bed(READY, TREE, read), [bare]],
  ["No supports on this plate", bed(READY, OFF), [lost]],
  ["Estimate (the slice's supports are not drawn)", bed(READY, TREE), [bare]],
  ["Estimate (the slice's supports are not drawn)", bed(READY, TREE, read), [lost]],
  ["No supports on this plate", bed(FAILED, OFF), []],
  ["Estimate (the slice failed)", bed(FAILED, TREE), []],
  ["Estimate (being sliced)", bed(FAILED, TREE, stale), []],
  ["Estimate (being sliced)", bed(SLICING, TREE), []],
  ["Estimate (being sliced)", bed(READY, TREE, stale), [drawn]],
  ["Estimate", bed(PENDING, TREE), []],
])("a plate says %s", (words, of, drawings: (ReviewGeometry | undefined)[]) => {
  // An empty list leaves the map without an entry for the slice, which is not the same as an entry
  // of undefined: the same bed gives "Estimate" for the first and "No supports on this plate" for
  // the second.
  const facts = {
    drawings: new Map(drawings.map((drawing) => ["s", drawing])),
    finished: new Map([["s", afternoon]]),
  };
  const source = sourceOf(of, true, facts);
  expect(source.words).toBe(words);
  expect(source.slice !== undefined).toBe(words.startsWith("From"));
});

test("a slice is not that of a bed with changes still to be saved", () => {
  // No finish time is given, so the words name the slice without a time.
  const facts = { drawings: new Map([["s", drawn]]), finished: new Map() };
  expect(sourceOf(bed(READY, TREE), true, facts).words).toBe("From the slice");
  expect(sourceOf(bed(READY, TREE), false, facts).words).toBe("Estimate (being sliced)");
});
