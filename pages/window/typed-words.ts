import { holdWork } from "../data/unsaved-work";

/** The field that a person types in. Names and the like are handed over when it is left. */
const typing = {};
/** The sheet in which something was typed last, if it was in one. */
let sheet: Element | null = null;

export function noteTyped({ target }: Event): void {
  const field = target as HTMLInputElement;
  if (field.type !== "text" && field.type !== "textarea") return;
  holdWork(typing, "words");
  // What was searched for is soon typed again.
  if (field.role !== "combobox") sheet = field.closest("[aria-modal=true]");
}

/** What is typed there would go with its page. */
export const isSheetTypedIn = (): boolean => sheet?.checkVisibility() ?? false;

/** What a field does when it is left may take a turn to begin. */
export function noteLeft(): void {
  setTimeout(() => holdWork(typing, ""));
}

/** The page is about to go, and no press will leave the field any more. */
export function leaveField(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
