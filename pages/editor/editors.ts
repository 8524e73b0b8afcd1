import { untrack } from "svelte";
import { detached } from "../server/slot.svelte";
import { Editor } from "./editor.svelte";

const KEPT = 12;

/** The one asked for longest ago first. */
let editors: Editor[] = [];

/**
 * The document in which a bed is edited, seen with these sets: the same one for all who ask while it
 * is kept. One that is let go still saves what was done in it.
 */
export function editorFor(id: string, view: readonly string[] = []): Editor {
  const isIt = (editor: Editor) =>
    editor.view.join() === view.join() &&
    (editor.holds(id) || (editor.id === id && editor.plates.length === 0));
  const editor = untrack(() => editors.findLast(isIt)) ?? detached(() => new Editor(id, view));
  editors = [...editors.filter((other) => other !== editor), editor].slice(-KEPT);
  return editor;
}
