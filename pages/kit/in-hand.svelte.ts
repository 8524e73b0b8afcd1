import type { Attachment } from "svelte/attachments";
import { fieldTypedIn } from "./meant-for-page";
import { afterPress } from "./pointer";

/**
 * Keeps the rows of a list where they are while a person presses or drags one or types in one, however
 * others change the list: what is moved about in the page drops out of the hand, and a field loses the
 * focus.
 */
export class InHand {
  #pressed = $state(false);
  #typedIn = $state(false);
  #shown: unknown;

  /** Goes on the element around the rows. */
  readonly around: Attachment<HTMLElement> = (element) => {
    const listeners = new AbortController();
    const options = { capture: true, passive: true, signal: listeners.signal };
    const press = async () => {
      this.#pressed = true;
      await afterPress();
      this.#pressed = false;
    };
    element.addEventListener("pointerdown", press, options);
    // What is taken out of the page while it is drawn loses the focus in the middle of that.
    const look = () =>
      queueMicrotask(() => {
        this.#typedIn = element.contains(fieldTypedIn());
      });
    for (const name of ["focusin", "focusout"]) element.addEventListener(name, look, options);
    return () => {
      listeners.abort();
      this.#typedIn = false;
    };
  };

  /** What was dragged is put down: its list shows at once where. */
  letGo(): void {
    this.#pressed = false;
  }

  /** What to show, called with the newest: while one is in hand, what was shown before. */
  last<List>(newest: List): List {
    if (!this.#pressed && !this.#typedIn) this.#shown = newest;
    return (this.#shown ?? newest) as List;
  }

  /** The rows to show, called with the newest list. Those that are new to a held one are not in it. */
  rows<Row extends { id: string }>(newest: readonly Row[]): readonly Row[] {
    const last = this.last(newest);
    if (last === newest) return newest;
    const now = new Map(newest.map((row) => [row.id, row]));
    return last.map((row) => now.get(row.id) ?? row);
  }
}
