// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { beforeEach, expect, test, vi } from "vitest";
import { BedSchema, BedService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import { live } from "../../server/live.svelte";
import { warmParts, watchBeds } from "./read-ahead";

/**
 * `vi.mock` is moved above the imports, so what its factory uses must be hoisted too.
 */
const held = vi.hoisted(() => ({ read: [] as string[], done: [] as (() => void)[] }));
vi.mock("../../view3d/part-cache", () => ({
  KEEP: 8,
  partNow: (hash: string) => hash === "known" || undefined,
  // A read stays open until the test calls its entry in `done`, which for "lost" rejects.
  partOf: (hash: string) => {
    held.read.push(hash);
    return new Promise<void>((resolve, reject) =>
      held.done.push(hash === "lost" ? reject : resolve),
    );
  },
}));

/**
 * Idle callbacks are only collected here; nothing runs until a test takes one out.
 */
const idle: (() => void)[] = [];
beforeEach(() => {
  vi.stubGlobal("requestIdleCallback", (run: () => void) => idle.push(run));
});
const settled = () => new Promise((done) => setTimeout(done));
/** Lets each mesh be read that the page asks for. */
async function readAll() {
  // Each turn ends at most one idle wait and one read, then lets promises settle; a turn that
  // finds neither ends it.
  for (let next = true; next; await settled()) {
    const [work, rest] = [idle.shift(), held.done.shift()];
    work?.();
    rest?.();
    next = !!(work || rest);
  }
  // Emptied for the next test, which also needs the queue run dry, as `reading` outlives a test.
  return held.read.splice(0);
}

test("meshes are read ahead one by one when the page is idle, the newest asked for first", async () => {
  // KEEP of 8 allows 4 waiting: without the empty, known and repeated ones, a, lost, b and c stay
  // and d is dropped.
  void warmParts(["a", "", "known", "a", "lost", "b", "c", "d"]);
  await vi.waitFor(() => expect(idle).toHaveLength(1));
  expect(held.read).toEqual([]);
  idle.shift()?.();
  await settled();
  // Goes before what waits: e, b, lost, c. The loop is already running, so `now` does not start a
  // second read.
  void warmParts(["e", "b"], true);
  await settled();
  // One at a time, even at once.
  expect(held.read).toEqual(["a"]);
  expect(await readAll()).toEqual(["a", "e", "b", "lost", "c"]);
});

test("a bed's parts are read when the pointer comes over it, from the server if need be", async () => {
  const bed = (id: string) => create(BedSchema, { id, items: [{ previewSha256: `of ${id}` }] });
  const getBed = vi.fn(({ id }: { id: string }) => ({ bed: bed(id) }));
  serve(({ service }) => service(BedService, { getBed }));
  vi.spyOn(live, "bed").mockImplementation((id) => (id === "here" ? bed(id) : undefined));
  document.body.innerHTML = `<p data-item="here"><i></i><b></b></p><p data-bed="away"></p><p data-item="part"></p>`;
  const stop = watchBeds(document);
  const over = async (which: string) => {
    document.querySelector(which)?.dispatchEvent(new Event("pointerover", { bubbles: true }));
    await settled();
  };
  await over("i");
  // At once, though the page is not idle.
  expect(held.read).toEqual(["of here"]);
  // Still within the same marked element, so nothing new is read.
  await over("b");
  expect(await readAll()).toEqual(["of here"]);
  // Neither a bed's mark nor a known bed's id, so it is passed over.
  await over("[data-item=part]");
  await over("[data-bed]");
  await vi.waitFor(() => expect(held.read).toEqual(["of away"]));
  await readAll();
  // Only "away" was not known to `live`.
  expect(getBed).toHaveBeenCalledOnce();
  stop();
});
