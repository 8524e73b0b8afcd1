/*
 * Checks when `onceMore` adds its ending, and which beds it counts.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedSchema, BedState } from "../../protocol";
import { onceMore } from "./bed-words";

test("beds that are queued together are told to print once more where they have been queued before", () => {
  const bed = (state: BedState, more = {}) =>
    create(BedSchema, { state, items: [{ id: "part" }], ...more });
  const fresh = bed(BedState.HELD);
  const printing = bed(BedState.PRINTING);
  const waits = bed(BedState.QUEUED, { queued: 1 });
  const failedOnce = bed(BedState.FAILED);
  const failedSince = bed(BedState.FAILED, { printed: 1 });
  const emptied = bed(BedState.QUEUED, { queued: 1, items: [] });
  // Five beds hold parts. Three count: one prints, one has `queued` 1 and one `printed` 1; a
  // failure alone does not.
  expect(onceMore([fresh, printing, waits, failedOnce, failedSince, emptied])).toBe(
    ", 3 of them once more",
  );
  // In turn: no prints yet, a single bed, and a single bed left once the empty one is set aside.
  for (const beds of [[fresh, failedOnce], [waits], [waits, emptied]])
    expect(onceMore(beds)).toBe("");
});
