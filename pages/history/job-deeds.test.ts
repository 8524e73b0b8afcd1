// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { Code, ConnectError } from "@connectrpc/connect";
import { beforeEach, expect, test, vi } from "vitest";
import { BedSchema, JobSchema, QueueService } from "../../protocol";
import { router } from "../data/router.svelte";
import { shownRefusal } from "../kit/floating/shown-refusal.svelte";
import { toasts } from "../kit/floating/toasts.svelte";
import { serve } from "../server/fake-server";
import { live } from "../server/live.svelte";
import { JobDeeds } from "./job-deeds.svelte";

const job = create(JobSchema, { id: "j", bedId: "b", name: "Hooks" });
const said = () => toasts.list.map(({ text }) => text);

// The toast list is shared by the whole module, so it is emptied here; otherwise said() would also
// return what an earlier test had shown. The stub stands for window.quarn, which jsdom does not
// have.
beforeEach(() => {
  toasts.list = [];
  vi.stubGlobal("quarn", { track: vi.fn(), unsaved: vi.fn() });
});

test("a bed is queued once, however often that is asked, and a refusal is heard wherever one is", async () => {
  const enqueue = vi.fn(() => ({}));
  serve(({ service }) => service(QueueService, { enqueue }));
  const deeds = new JobDeeds();
  // Both calls start before either is answered, so the second meets the first still under way: one
  // request, one toast. Once that has settled, the same job may be queued again, which brings the
  // count to 2.
  await Promise.all([deeds.printAgain(job), deeds.printAgain(job)]);
  expect(enqueue).toHaveBeenCalledTimes(1);
  expect(said()).toEqual(["Queued ready: Hooks"]);
  await deeds.printAgain(job);
  expect(enqueue).toHaveBeenCalledTimes(2);

  enqueue.mockImplementation(() => {
    throw new ConnectError("The queue is closed", Code.FailedPrecondition);
  });
  // The promise is held, not awaited, so that the page changes before the refusal arrives. The
  // refusal must still reject for the caller and be shown with the print's name in front.
  const refused = deeds.printAgain(job);
  router.go("/elsewhere");
  await expect(refused).rejects.toThrow("The queue is closed");
  expect(shownRefusal.current?.text).toBe("Hooks could not be queued: The queue is closed");
});

test("a bed that has changed since its print is said to be queued as it is now", async () => {
  const markFailed = () => ({ retry: true });
  serve(({ service }) => service(QueueService, { enqueue: () => ({}), markFailed }));
  const deeds = new JobDeeds();
  const bed = create(BedSchema, { id: "b", sliceId: "as printed" });
  // Three beds in turn: the same as when printed, one marked stale, and one with another slice id.
  // Only the first may be announced without the words about the bed as it is now.
  for (const change of [{}, { stale: true }, { sliceId: "later" }]) {
    vi.spyOn(live, "bed").mockReturnValue({ ...bed, ...change });
    await deeds.printAgain(job, "as printed");
  }
  const asNow = "Queued ready: Hooks, as its bed is now";
  expect(said().toSorted()).toEqual(["Queued ready: Hooks", asNow, asNow]);
  // The spy still returns the last bed of the loop, with slice id "later", so a retry after a
  // failed mark gets the same addition.
  await deeds.markFailed(job, true, "as printed");
  expect(said()).toContain("Queued again: Hooks, as its bed is now");
});

test("a refused mark keeps what was typed; one that was taken is made once", async () => {
  const asked: unknown[] = [];
  serve(({ service }) =>
    service(QueueService, {
      markFailed({ note, retry }) {
        asked.push([note, retry]);
        // The length is read after the push, so exactly the first request is refused and later
        // ones are answered.
        if (asked.length === 1) throw new ConnectError("not over yet", Code.FailedPrecondition);
        return { retry };
      },
    }),
  );
  const deeds = new JobDeeds();
  deeds.why = "spaghetti";
  expect(await deeds.markFailed(job, true)).toBe(false);
  expect([deeds.why, deeds.marking.refusal, said()]).toEqual(["spaghetti", "not over yet", []]);
  expect(await deeds.markFailed(job, false)).toBe(true);
  // The mark before this one was taken, so this call returns false without a request: asked keeps
  // its two entries.
  expect(await deeds.markFailed(job, true)).toBe(false);
  expect(asked).toEqual([
    ["spaghetti", true],
    ["spaghetti", false],
  ]);
  expect(said()).toEqual([]);
});
