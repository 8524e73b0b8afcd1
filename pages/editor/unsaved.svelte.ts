import type { Editor } from "./editor.svelte";

const unsaved = new Set<Editor>();

/** Has the application wait with quitting while a document holds edits that the server has not. */
export function holdQuitting(editor: Editor): void {
  $effect(() => {
    const before = unsaved.size > 0;
    if (editor.unsaved) unsaved.add(editor);
    else unsaved.delete(editor);
    if (before !== unsaved.size > 0) window.quarn.unsaved(!before);
  });
}
