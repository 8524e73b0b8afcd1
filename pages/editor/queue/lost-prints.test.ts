import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { JobSchema, JobState } from "../../../protocol";
import { plates } from "../test-editor";
import { LostPrints } from "./lost-prints";

test.each([
  ["comes back with it", false, ["A"]],
  ["stays away when somebody had taken it out of the queue before", true, []],
])("what waited of a bed that others deleted %s", (_, isTakenOut, back) => {
  const beds = plates("A:a");
  const lost = new LostPrints();
  lost.see(beds, [create(JobSchema, { bedId: "A", state: JobState.QUEUED })], () => false);
  lost.see(beds, [], () => isTakenOut);
  lost.note({ before: [], after: beds }, []);
  expect(lost.back(beds).map(({ bedId }) => bedId)).toEqual(back);
});
