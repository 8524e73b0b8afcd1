// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { expect, test, vi } from "vitest";
import { BedSchema, SliceService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import { SliceFacts } from "./slice-facts.svelte";

test("what is known of a slice goes with the last bed that has it", async () => {
  serve(({ service }) =>
    service(SliceService, { getSlice: ({ id }) => ({ slice: { id, finishedAt: 7n } }) }),
  );
  const facts = new SliceFacts();
  const want = async (id: string, sliceId: string) => {
    facts.want(create(BedSchema, { id, sliceId }));
    await vi.waitFor(() => expect(facts.finished.get(sliceId)).toBe(7));
    return [...facts.finished.keys()];
  };
  await want("a", "1");
  await want("copy of a", "1");
  expect(await want("a", "2")).toEqual(["1", "2"]);
  expect(await want("copy of a", "3")).toEqual(["2", "3"]);
  expect([...facts.drawings.keys()]).toEqual(["2", "3"]);
});
