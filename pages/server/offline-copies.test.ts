// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BedSchema } from "../../protocol";

const bed = (id: string) => create(BedSchema, { id });

/** The modules as a new page has them, and what the shell is told to keep. */
async function page(lists: Record<string, { at: number; bytes: Uint8Array }>, owner = "me") {
  // `held`, `written`, `pending` and the owner live in the module itself, so without a reset one
  // test would find what another left. Both imports below have to come after it.
  vi.resetModules();
  const keepCopy = vi.fn();
  vi.stubGlobal("quarn", { copies: async () => ({ owner, lists }), keepCopy });
  const copies = await import("./offline-copies");
  const { Slot } = await import("./slot.svelte");
  const slot = new Slot(copies.COPIES.beds);
  return { ...copies, slot, Slot, keepCopy };
}

/**
 * This first page serves only to encode the kept bytes; each test then gets modules of its own.
 */
const { COPIES } = await page({});
const kept = { "live/beds": { at: 7, bytes: COPIES.beds.encode([bed("a")]) } };

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test("a list opens with its copy, once", async () => {
  const { slot, Slot, COPIES, ready } = await page(kept);
  await ready();
  // Looking at the list is what gets its bytes decoded, and the decoding settles only in the step
  // after.
  void slot.data;
  await vi.advanceTimersByTimeAsync(0);
  expect([slot.data, slot.copied]).toEqual([[bed("a")], 7]);
  // `restore` took the copy out of `held` for the first slot, so a second one finds nothing.
  expect(new Slot(COPIES.beds).data).toBeUndefined();
});

test("a burst of reads is kept once, as it last was, and an unchanged list is not written again", async () => {
  const { slot, ready, keepCopy, COPIES } = await page(kept);
  await ready();
  await slot.request(async () => [bed("a")]);
  await vi.advanceTimersByTimeAsync(4000);
  // Undefined in place of bytes tells the shell that the disk already holds this list.
  expect(keepCopy.mock.calls).toEqual([["me", "live/beds", undefined]]);
  await slot.request(async () => [bed("b")]);
  // The key is still pending, so no second save is planned; the planned one asks for the value
  // when it runs and finds "c".
  await slot.request(async () => [bed("c")]);
  await vi.advanceTimersByTimeAsync(4000);
  expect(keepCopy).toHaveBeenCalledTimes(2);
  expect(await COPIES.beds.decode(keepCopy.mock.lastCall?.[2])).toEqual([bed("c")]);
});

test("without an owner, or with bytes that cannot be read, a page does without", async () => {
  const broken = { "live/beds": { at: 7, bytes: Uint8Array.of(10, 200) } };
  const { slot, ready, keepCopy } = await page(broken, "");
  await ready();
  void slot.data;
  await vi.advanceTimersByTimeAsync(0);
  expect([slot.data, slot.copied]).toEqual([undefined, 0]);
  await slot.request(async () => [bed("a")]);
  // Longer than the pause of 3000 ms and the idle limit of 10,000 ms together, so a planned save
  // would have shown.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(keepCopy).not.toHaveBeenCalled();
});
