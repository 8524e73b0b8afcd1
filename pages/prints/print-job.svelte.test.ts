// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync } from "svelte";
import { expect, test, vi } from "vitest";
import { HistoryService, JobSchema, PrinterSchema } from "../../protocol";
import { serve } from "../server/fake-server";
import { live } from "../server/live.svelte";
import { layerReached, readJob, writeNote } from "./print-job";

test("an answer that was on its way when a note was taken does not bring the old one back", async () => {
  let saved = "old";
  let arrive = () => {};
  const getJob = vi.fn(async () => {
    const note = saved;
    await new Promise<void>((done) => (arrive = done));
    return { job: { id: "a", note } };
  });
  const setJobNote = ({ note }: { note: string }) => {
    saved = note;
    return {};
  };
  serve(({ service }) => service(HistoryService, { getJob, setJobNote }));
  let reader!: ReturnType<typeof readJob>;
  const leave = $effect.root(() => {
    reader = readJob(() => "a");
  });
  flushSync();
  const note = () => reader.data?.job?.note;
  const asked = (times: number) => vi.waitFor(() => expect(getJob).toHaveBeenCalledTimes(times));
  await asked(1);
  arrive();
  await vi.waitFor(() => expect(note()).toBe("old"));
  void reader.refresh();
  await asked(2);
  await writeNote(reader, "a", "new");
  expect(note()).toBe("new");
  // Another read follows the one that began with the old note.
  arrive();
  await asked(3);
  expect(note()).toBe("new");
  leave();
});

test("a plate is cut where its print is, or ended early", () => {
  const job = (init: object) => create(JobSchema, { id: "a", printerId: "alder", ...init });
  const stopped = { endedAt: 9n, percent: 15, layer: 6 };
  const on = (jobId: string) => {
    const current = { jobId, percent: 20, layer: 8 };
    vi.spyOn(live, "printer").mockReturnValue(create(PrinterSchema, { current }));
  };
  on("a");
  expect(layerReached(job({ percent: 10, layer: 4 }))).toBe(8);
  on("b");
  expect(layerReached(job(stopped))).toBe(6);
  expect(layerReached(job({ endedAt: 9n, percent: 100, layer: 39 }))).toBe(0);
  // Read while it printed, and over since.
  expect(layerReached(job({ percent: 10, layer: 4 }))).toBe(0);
});
