import { holdWork } from "../data/unsaved-work";

/** The field that a person types in. Names and the like are handed over when it is left. */
const typing = {};

export function noteTyped({ target }: Event): void {
  const { type } = target as HTMLInputElement;
  if (type === "text" || type === "textarea") holdWork(typing, "words");
}

/** What a field does when it is left may take a turn to begin. */
export function noteLeft(): void {
  setTimeout(() => holdWork(typing, ""));
}

/** The page is about to go, and no press will leave the field any more. */
export function leaveField(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
