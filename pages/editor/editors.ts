import { untrack } from "svelte";
import { detached } from "../server/slot.svelte";
import { Editor } from "./editor";
import { holdQuitting } from "./hold-quitting.svelte";

const KEPT = 12;

/** The one asked for longest ago first. */
let editors: Editor[] = [];
const shown = new Set<Editor>();

/**
 * The document in which a bed is edited, seen with these sets: the same one for all who ask while it
 * is kept.
 */
export function editorFor(id: string, view: readonly string[] = []): Editor {
  const isIt = ({ document }: Editor) =>
    document.view.join() === view.join() && document.isAbout(id);
  return untrack(() => {
    const editor = editors.findLast(isIt) ?? opened(id, view);
    const others = editors.filter((other) => other !== editor);
    // One with something unsaved stays: whoever comes back to it must find that.
    const isDone = (one: Editor) => one.document.settled && !one.unsaved && !shown.has(one);
    const oldest = others.filter(isDone).slice(0, Math.max(others.length + 1 - KEPT, 0));
    editors = [...others.filter((other) => !oldest.includes(other)), editor];
    return editor;
  });
}

/** Where new parts for this very bed go, whichever plate is open beside it. */
export const ontoBed = (id: string) => editorFor(id).incoming.onto(id);

/** Keeps an editor while a page shows it, however many beds are changed from elsewhere. */
export function keepShown(editor: Editor): () => void {
  shown.add(editor);
  return () => shown.delete(editor);
}

/** Made by itself: what makes an editor lives as long as that, with all that it can see. */
const opened = (id: string, view: readonly string[]): Editor =>
  detached(() => {
    const editor = new Editor(id, view);
    holdQuitting(editor);
    return editor;
  });
