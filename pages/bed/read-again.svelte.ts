import type { Editor } from "../editor/editor.svelte";
import { live } from "../server/live.svelte";

/** Changes that are told within this time are read together. */
const GATHER_MS = 150;

/** Has a document read again whenever the server tells of a change of any of its plates. */
export function readAgain(document: () => Editor | undefined): void {
  const editor = $derived(document());
  // Only which plates there are: followed as records, each answer would lead to the next question.
  const plates = $derived(editor?.plates.map(({ id }) => id).join() ?? "");
  $effect(() => {
    if (!editor) return;
    for (const id of ["", editor.id, ...plates.split(",")]) live.bedTicks.get(id);
    const timer = setTimeout(() => editor.load(), plates ? GATHER_MS : 0);
    return () => clearTimeout(timer);
  });
  $effect(() => {
    void [editor?.setId, editor?.bed?.version];
    editor?.readVersions();
  });
}
