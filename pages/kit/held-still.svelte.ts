import type { Attachment } from "svelte/attachments";

interface Options {
  /** How long the pointer may lie still before the list goes on. */
  restMs?: number;
  /** How long after a press what came of it is still to be shown, though the pointer moves on. */
  deedMs?: number;
}

/**
 * Keeps the rows of a list where they are while a person points at them, however others change the
 * list: what is pressed is what was pointed at. Own deeds show at once.
 */
export class HeldStill {
  #held = $state(false);
  #shown: readonly { id: string }[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;
  #freeUntil = 0;
  readonly #options: Options;

  constructor(options: Options = {}) {
    this.#options = options;
  }

  /** Goes on the element around the rows. */
  readonly around: Attachment<HTMLElement> = (element) => {
    const listeners = new AbortController();
    const options = { capture: true, passive: true, signal: listeners.signal };
    for (const name of ["pointermove", "pointerdown", "pointerup"] as const)
      element.addEventListener(name, ({ buttons }) => this.#hold(buttons !== 0), options);
    const act = () => {
      this.#freeUntil = performance.now() + (this.#options.deedMs ?? 0);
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
    clearTimeout(this.#timer);
    if (performance.now() < this.#freeUntil) return;
    this.#held = true;
    const { restMs } = this.#options;
    if (!pressed && restMs) this.#timer = setTimeout(() => this.#letGo(), restMs);
  }

  #letGo(): void {
    clearTimeout(this.#timer);
    this.#held = false;
  }
}
