// @vitest-environment jsdom
import { flushSync } from "svelte";
import { expect, test, vi } from "vitest";
import { HistoryService } from "../../protocol";
import { serve } from "../server/fake-server";
import { readJob, writeNote } from "./print-job";

test("an answer that was on its way when a note was taken does not bring the old one back", async () => {
  let saved = "old";
  let arrive = () => {};
  // The note is read before the wait, so an answer carries what was saved when it was asked for,
  // however late it arrives.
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
  // The root gives the reader's effects an owner outside a component; calling leave ends them.
  const leave = $effect.root(() => {
    reader = readJob(() => "a");
  });
  flushSync();
  const note = () => reader.data?.job?.note;
  const asked = (times: number) => vi.waitFor(() => expect(getJob).toHaveBeenCalledTimes(times));
  await asked(1);
  arrive();
  await vi.waitFor(() => expect(note()).toBe("old"));
  // This second read picks up "old" and stays unanswered while the new note is written.
  void reader.refresh();
  await asked(2);
  await writeNote(reader, "a", "new");
  expect(note()).toBe("new");
  // Another read follows the one that began with the old note.
  arrive();
  // The third read is never answered here, so the "new" checked below can only come from the
  // change made on this page.
  await asked(3);
  expect(note()).toBe("new");
  leave();
});
