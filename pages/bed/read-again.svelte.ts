import type { BedDocument } from "../editor/document/bed-document.svelte";
import { live } from "../server/live.svelte";

/** Changes that are told within this time are read together. */
const GATHER_MS = 150;

/** A read that failed is tried again after this, then after ever longer waits up to the longest. */
const RETRY_MS = 5000;
const LONGEST_RETRY_MS = 60_000;

/**
 * Has a document read again whenever the server tells of a change of any of its plates, and until
 * that was read: it is told once.
 */
export function readAgain(given: () => BedDocument | undefined): void {
  const document = $derived(given());
  // Not the plates themselves: each answer would lead to the next question.
  const plates = $derived(document?.plates.map(({ id }) => id).join() ?? "");
  const set = $derived(document?.setId);
  const version = $derived(document?.bed?.version);
  // Where all plates were deleted, those tell of no others that have come, or come back, since.
  const known = $derived.by(() => {
    const sets = [set, ...(document?.view ?? [])];
    const inSets = live.beds.filter(({ groupId }) => sets.includes(groupId));
    return inSets.map(({ id }) => id).join();
  });
  $effect(() => {
    // Another one may be shown when this one's answer comes.
    const current = document;
    if (!current) return;
    // Also where a read failed that follows on a save.
    void current.error;
    for (const id of ["", current.id, ...plates.split(","), ...known.split(",")])
      live.bedTicks.get(id);
    return untilRead(plates ? GATHER_MS : 0, async () => {
      await current.load();
      return !current.error;
    });
  });
  $effect(() => {
    void [set, version];
    const current = document;
    return current && untilRead(0, () => current.readVersions());
  });
}

/** Calls `read` until it says that it has read; gives back what ends that. */
function untilRead(wait: number, read: () => Promise<boolean>): () => void {
  let isWanted = true;
  const again = async (next: number) => {
    if ((await read()) || !isWanted) return;
    timer = setTimeout(again, next, Math.min(next * 2, LONGEST_RETRY_MS));
  };
  let timer = setTimeout(again, wait, RETRY_MS);
  return () => {
    isWanted = false;
    clearTimeout(timer);
  };
}
