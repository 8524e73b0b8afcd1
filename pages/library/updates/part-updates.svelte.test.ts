// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Entry, EntrySchema, LibraryService } from "../../../protocol";
import { toasts } from "../../kit/floating/toasts.svelte";
import { serve } from "../../server/fake-server";
import { PartUpdates } from "./part-updates.svelte";

/**
 * An unchanged record has `checkedAt` 0 and a workspace, so needsCheck finds it due. A changed one
 * counts as checked just now.
 */
const record = (id: string, changed = false) =>
  create(EntrySchema, {
    id,
    onshape: { workspaceId: "w" },
    update: { checkedAt: BigInt(changed ? Date.now() : 0), changed },
  });

let checked: string[] = [];
let updated: string[][] = [];
let leave = () => {};
let entry = $state.raw<Entry>(record("a"));

/**
 * The constructor of PartUpdates sets up an effect, which Svelte allows only inside a root or a
 * component. Calling `leave` destroys the root and runs the cleanup that marks the page as left.
 */
function open(): PartUpdates {
  let updates!: PartUpdates;
  leave = $effect.root(() => {
    // The page reads the part again, which is a new record each time.
    updates = new PartUpdates(
      () => entry,
      ({ id }) => setTimeout(() => (entry = record(id)), 50),
    );
  });
  return updates;
}

/**
 * The first flush runs the waiting effect, so that its request has started before the fake clock
 * moves.
 */
async function settle(ms: number) {
  flushSync();
  await vi.advanceTimersByTimeAsync(ms);
  flushSync();
}

beforeEach(() => {
  vi.useFakeTimers();
  checked = [];
  updated = [];
  entry = record("a");
  serve((router) =>
    router.service(LibraryService, {
      checkPartUpdates: async ({ entryIds: [id = ""] }) => {
        checked.push(id);
        await new Promise((done) => setTimeout(done, 100));
        return { entries: [record(id, true)] };
      },
      listPartBeds: () => ({ beds: [] }),
      updatePart: ({ bedIds }) => {
        updated.push(bedIds);
        return { created: true, revision: { number: 2 } };
      },
    }),
  );
});
afterEach(() => {
  leave();
  vi.useRealTimers();
});

test("an opened part is checked once, however often its record is read again", async () => {
  const updates = open();
  // The answer comes after 100 ms and the page's own record 50 ms later, so at 120 ms the entry
  // shown is still the one from the check.
  await settle(120);
  expect(updates.entry.update?.changed).toBe(true);
  // By now the page's record is a new one with `checkedAt` 0, due again by its time. No second
  // check follows, because the effect reads the entry untracked.
  await settle(3_600_000);
  expect(checked).toEqual(["a"]);

  // With its page the part goes too: nothing can be asked of it when the answer comes.
  const check = updates.check();
  leave();
  // Any read of the part after the answer would now throw and make the awaited check fail.
  entry = undefined as unknown as Entry;
  await settle(200);
  await check;
});

test("a part that no bed holds is brought in at once, and once", async () => {
  const updates = open();
  await settle(200);
  // The second call finds the part already under way and returns. One update with an empty list of
  // beds is left, hence `[[]]`.
  await Promise.all([updates.get(), updates.get()]);
  expect([updated, toasts.list.at(-1)?.text]).toEqual([[[]], "Brought in revision 2."]);
  expect(updates.outcome).toBeUndefined();
});
