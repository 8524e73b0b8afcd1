import type { BedDocument } from "./bed-document.svelte";

const unsaved = new Set<BedDocument>();

/** Has the application wait with quitting while a document holds edits that the server has not. */
export function holdQuitting(document: BedDocument): void {
  $effect(() => {
    const before = unsaved.size > 0;
    if (document.unsaved) unsaved.add(document);
    else unsaved.delete(document);
    if (before !== unsaved.size > 0) window.quarn.unsaved(!before);
  });
}
