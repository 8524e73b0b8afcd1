import { untrack } from "svelte";
import { detached } from "../server/slot.svelte";
import { Editor } from "./editor";
import { holdQuitting } from "./hold-quitting.svelte";

const KEPT = 12;

/** The one asked for longest ago first. */
let editors: Editor[] = [];

/**
 * The document in which a bed is edited, seen with these sets: the same one for all who ask while it
 * is kept.
 */
export function editorFor(id: string, view: readonly string[] = []): Editor {
  const isIt = ({ document }: Editor) =>
    document.view.join() === view.join() && document.isAbout(id);
  return untrack(() => {
    const editor = editors.findLast(isIt) ?? detached(() => opened(id, view));
    const others = editors.filter((other) => other !== editor);
    // One with something unsaved stays: whoever comes back to it must find that.
    const isDone = ({ document, unsaved }: Editor) => document.settled && !unsaved;
    const oldest = others.length < KEPT ? undefined : others.find(isDone);
    editors = [...others.filter((other) => other !== oldest), editor];
    return editor;
  });
}

function opened(id: string, view: readonly string[]): Editor {
  const editor = new Editor(id, view);
  holdQuitting(editor);
  return editor;
}
