import { holdWork } from "../data/unsaved-work";
import type { Editor } from "./editor";

/** Has the application wait with quitting while an editor holds what the server does not have. */
export function holdQuitting(editor: Editor): void {
  $effect(() => holdWork(editor, editor.unsaved));
}
