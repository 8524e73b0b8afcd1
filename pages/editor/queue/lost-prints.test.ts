/*
 * Takes one plate through successive looks at plates, queue and bed list until it is gone, then
 * checks whether its print is given back with the edit that restores the plate.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedSchema, JobSchema, JobState } from "../../../protocol";
import { plates } from "../test-editor";
import { LostPrints } from "./lost-prints";

const NONE = create(BedSchema, { id: "A" });
const ONE = create(BedSchema, { id: "A", queued: 1 });

test.each([
  ["comes back with it", ONE, ONE, ["A"]],
  ["comes back when the list of beds tells of it late", NONE, NONE, ["A"]],
  ["stays away when somebody had taken it out of the queue before", ONE, NONE, []],
])("what waited of a bed that others deleted %s", (_, first, last, back) => {
  const beds = plates("A:a");
  const lost = new LostPrints();
  lost.see(beds, [create(JobSchema, { bedId: "A", state: JobState.QUEUED })], () => first);
  // The print has left the queue while its plate still stands, so the cases differ only in what
  // `first` and `last` say of the bed.
  lost.see(beds, [], () => last);
  lost.see([], [], () => undefined);
  // It may show again before the deed that has brought it back is through.
  lost.see(beds, [], () => create(BedSchema, { id: "A" }));
  lost.note({ before: [], after: beds }, []);
  expect(lost.back(beds).map(({ bedId }) => bedId)).toEqual(back);
});
