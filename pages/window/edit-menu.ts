import { isMac } from "../data/computer.svelte";
import { typing } from "../data/undo";
import { meantForPage } from "../kit/meant-for-page";

/**
 * Chosen by the mouse, the Edit menu's items do to the page what their keys do: whoever hears those
 * gets them. Tells whether somebody took the key.
 */
function press(key: string, isHeld = true): boolean {
  const held = isHeld && { [isMac() ? "metaKey" : "ctrlKey"]: true };
  const event = new KeyboardEvent("keydown", { key, ...held, bubbles: true, cancelable: true });
  return !(document.activeElement ?? document.body).dispatchEvent(event);
}

/** The system is about to choose all words of the page; in a field it would begin there. */
export function selectAll(event: Event): void {
  if (event.target === document.body && press("a")) event.preventDefault();
}

/** Nobody has taken what is cut or pasted: a list may move its rows by these keys. */
export function cutOrPaste(event: ClipboardEvent): void {
  if (event.defaultPrevented || !meantForPage(event)) return;
  if (press(event.type === "cut" ? "x" : "v")) event.preventDefault();
}

export function editDelete(): void {
  if (!typing()) press("Delete", false);
  else if (getSelection()?.toString()) document.execCommand("delete");
}
