import type { Attachment } from "svelte/attachments";

/** For so long after a press the list shows what came of it, though the pointer goes on moving. */
const DEED_MS = 1000;

/**
 * Keeps the rows of a list where they are while a person points at them, however others change the
 * list: what is pressed is what was pointed at. Own deeds show at once.
 */
export class HeldStill {
  #held = $state(false);
  #shown: readonly { id: string }[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;
  #freeUntil = 0;
  readonly #rest: number;

  /** `rest` is how long the pointer may lie still before the list goes on, in milliseconds. */
  constructor(rest = Number.POSITIVE_INFINITY) {
    this.#rest = rest;
  }

  /** Goes on the element around the rows. */
  readonly around: Attachment<HTMLElement> = (element) => {
    const listeners = new AbortController();
    const options = { capture: true, passive: true, signal: listeners.signal };
    for (const name of ["pointermove", "pointerdown", "pointerup"] as const)
      element.addEventListener(name, ({ buttons }) => this.#hold(buttons !== 0), options);
    const act = () => {
      this.#freeUntil = performance.now() + DEED_MS;
      this.#letGo();
    };
    for (const name of ["click", "keydown"]) element.addEventListener(name, act, options);
    element.addEventListener("pointerleave", () => this.#letGo(), listeners);
    return () => {
      listeners.abort();
      this.#letGo();
    };
  };

  /** The rows to show, called with the newest list. Rows that are new to a held one are not in it. */
  rows<Row extends { id: string }>(newest: readonly Row[]): readonly Row[] {
    if (!this.#held) {
      this.#shown = newest;
      return newest;
    }
    const now = new Map(newest.map((row) => [row.id, row]));
    return (this.#shown as readonly Row[]).map((row) => now.get(row.id) ?? row);
  }

  /** During a press or a drag nothing moves, however long it takes. */
  #hold(pressed: boolean): void {
    if (performance.now() < this.#freeUntil) return;
    this.#held = true;
    clearTimeout(this.#timer);
    if (!pressed && this.#rest < Number.POSITIVE_INFINITY)
      this.#timer = setTimeout(() => this.#letGo(), this.#rest);
  }

  #letGo(): void {
    clearTimeout(this.#timer);
    this.#held = false;
  }
}
