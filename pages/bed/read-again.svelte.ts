import type { BedDocument } from "../editor/document/bed-document.svelte";
import { live } from "../server/live.svelte";

/** Changes that are told within this time are read together. */
const GATHER_MS = 150;

/** Has a document read again whenever the server tells of a change of any of its plates. */
export function readAgain(given: () => BedDocument | undefined): void {
  const document = $derived(given());
  // Not the plates themselves: each answer would lead to the next question.
  const plates = $derived(document?.plates.map(({ id }) => id).join() ?? "");
  const set = $derived(document?.setId);
  const version = $derived(document?.bed?.version);
  $effect(() => {
    if (!document) return;
    for (const id of ["", document.id, ...plates.split(",")]) live.bedTicks.get(id);
    const timer = setTimeout(() => document.load(), plates ? GATHER_MS : 0);
    return () => clearTimeout(timer);
  });
  $effect(() => {
    void [set, version];
    document?.readVersions();
  });
}
