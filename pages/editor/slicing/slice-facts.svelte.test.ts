// @vitest-environment jsdom
import { create, toBinary } from "@bufbuild/protobuf";
import { expect, onTestFinished, test, vi } from "vitest";
import { BedSchema, ReviewGeometrySchema, SliceService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import { SliceFacts } from "./slice-facts.svelte";

test("slices that nobody shows any more are forgotten, the oldest first", async () => {
  serve(({ service }) =>
    service(SliceService, { getSlice: ({ id }) => ({ slice: { id, finishedAt: 7n } }) }),
  );
  const facts = new SliceFacts();
  // Waits until the finish time is in, since it is kept just for slices still known then; 7n comes
  // out as the number 7.
  const want = async (sliceId: string) => {
    const end = facts.want(create(BedSchema, { sliceId }));
    await vi.waitFor(() => expect(facts.finished.get(sliceId)).toBe(7));
    return end;
  };
  await want("shown");
  // Released and wanted again, it moves behind "shown" with a count of 1, without a second read.
  (await want("shown too"))();
  await want("shown too");
  // Each new slice is counted before old ones are dropped. From the 17th on, the oldest released
  // one goes each time, so 26 to 39 stay beside the two still shown.
  for (let i = 0; i < 40; i++) (await want(`${i}`))();
  const known = [...facts.finished.keys()];
  expect(known).toHaveLength(16);
  expect(known).toEqual(expect.arrayContaining(["shown", "shown too", "39"]));
  expect([...facts.drawings.keys()]).toEqual(known);
});

test("the drawing of a slice is read again after the connection dropped", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  serve(({ service }) => service(SliceService, { getSlice: () => ({}) }));
  const { fetch } = globalThis;
  const drawing = toBinary(ReviewGeometrySchema, create(ReviewGeometrySchema, { supports: [{}] }));
  let tries = 0;
  // Requests for anything but blobs go on to the fetch that was in place before.
  vi.stubGlobal("fetch", async (address: string, request: RequestInit) => {
    if (!address.includes("blobs")) return fetch(address, request);
    return new Response(drawing as BodyInit, { status: ++tries === 1 ? 503 : 200 });
  });
  const facts = new SliceFacts();
  const summary = { review: { geometrySha256: "d".repeat(64) } };
  facts.want(create(BedSchema, { id: "a", sliceId: "1", summary }));
  // Ten seconds cover one retry, which comes 5 s after the failed read.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(facts.drawings.get("1")?.supports).toHaveLength(1);
});
