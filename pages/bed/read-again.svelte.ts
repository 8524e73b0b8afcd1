import type { Editor } from "../editor/editor.svelte";
import { live } from "../server/live.svelte";

/** Changes that are told within this time are read together. */
const GATHER_MS = 150;

/** Has a document read again whenever the server tells of a change of any of its plates. */
export function readAgain(document: () => Editor | undefined): void {
  const editor = $derived(document());
  // Not the plates themselves: each answer would lead to the next question.
  const plates = $derived(editor?.plates.map(({ id }) => id).join() ?? "");
  const set = $derived(editor?.setId);
  const version = $derived(editor?.bed?.version);
  $effect(() => {
    if (!editor) return;
    for (const id of ["", editor.id, ...plates.split(",")]) live.bedTicks.get(id);
    const timer = setTimeout(() => editor.load(), plates ? GATHER_MS : 0);
    return () => clearTimeout(timer);
  });
  $effect(() => {
    void [set, version];
    editor?.readVersions();
  });
}
