// @vitest-environment jsdom
import { flushSync } from "svelte";
import { expect, onTestFinished, test, vi } from "vitest";
import { type Bed, BedService, FolderService } from "../../protocol";
import type { BedDocument } from "../editor/document/bed-document.svelte";
import { plates } from "../editor/test-editor";
import { serve } from "../server/fake-server";
import { live } from "../server/live.svelte";
import { readAgain } from "./read-again.svelte";

test("a bed that could not be read is read again until it was, and so are its versions", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const document = {
    id: "b",
    plates: [],
    gone: true,
    error: "",
    load: vi.fn(async () => {
      // The call is counted before this runs, so the first two reads fail and the third succeeds.
      document.error = document.load.mock.calls.length < 3 ? "the connection dropped" : "";
    }),
    readVersions: vi.fn(async () => document.readVersions.mock.calls.length === 2),
  };
  const end = $effect.root(() => readAgain(() => document as unknown as BedDocument));
  onTestFinished(end);
  flushSync();
  // Without plates the first read comes at once, and the retries follow after 5 and then 10 more
  // seconds, so the third is at 15. The versions are read at 0 and 5. The rest of the minute shows
  // that neither goes on after it succeeded.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(document.load).toHaveBeenCalledTimes(3);
  expect(document.readVersions).toHaveBeenCalledTimes(2);
});

test("a bed whose plates were all deleted is read again when others put new ones there", async () => {
  let beds: Bed[] = [];
  serve((router) => {
    router.service(BedService, { listBeds: () => ({ beds }) });
    router.service(FolderService, {});
  });
  const load = vi.fn(async () => {});
  // As `$state`, a later write to `error` makes the effect run again though no plate has changed.
  const document = $state({ id: "b", plates: [], setId: "set", view: [], error: "", load });
  const shown = Object.assign(document, { readVersions: async () => true });
  onTestFinished($effect.root(() => readAgain(() => shown as unknown as BedDocument)));
  await vi.waitFor(() => expect(load).toHaveBeenCalledTimes(1));
  // The document itself still lists no plates; `readAgain` learns of these through `live.beds`.
  beds = plates("n:");
  await live.refreshBeds();
  await vi.waitFor(() => expect(load).toHaveBeenCalledTimes(2));
  // It reads them itself after a save, and that may fail.
  document.error = "the connection dropped";
  await vi.waitFor(() => expect(load).toHaveBeenCalledTimes(3));
});

test("a bed that is left while it is read asks nothing of the one after it", async () => {
  const failures = vi.fn();
  // The read is started by a timer and nobody awaits it, so an error in it would surface only
  // here.
  process.on("unhandledRejection", failures);
  onTestFinished(() => void process.off("unhandledRejection", failures));
  let answer = () => {};
  const load = vi.fn(() => new Promise<void>((done) => (answer = done)));
  let shown = $state.raw<object | undefined>({
    id: "b",
    plates: [],
    load,
    readVersions: () => true,
  });
  const end = $effect.root(() => readAgain(() => shown as BedDocument | undefined));
  onTestFinished(end);
  flushSync();
  await vi.waitFor(() => expect(load).toHaveBeenCalled());
  // This ends the effect while `load` is still waiting. Its continuation must use the document it
  // captured, as the derived one is undefined by then.
  shown = undefined;
  flushSync();
  answer();
  // Gives the continuation, and the report of a rejection, a turn to run first.
  await new Promise((done) => setTimeout(done));
  expect(failures).not.toHaveBeenCalled();
});
