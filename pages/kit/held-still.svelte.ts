import type { Attachment } from "svelte/attachments";
import { fieldTypedIn } from "./meant-for-page";

interface Options {
  /** How long the pointer may lie still before the list goes on. */
  restMs?: number;
  /** How long after a press what came of it is still to be shown, though the pointer moves on. */
  deedMs?: number;
}

/** For rows that the person also changes. */
export const CHANGED_HERE: Options = { restMs: 1500, deedMs: 1000 };

/**
 * Keeps the rows of a list where they are while a person points at them, drags one or types in one,
 * however others change the list: what is pressed is what was pointed at. Own deeds show at once.
 */
export class HeldStill {
  #pointedAt = $state(false);
  /** A field that is moved about in the page loses the focus. */
  #typedIn = $state(false);
  /** While something is dragged the pointer is not heard of. */
  #dragged = false;
  #shown: unknown;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #freeUntil: number;
  readonly #options: Options;

  constructor(options: Options = {}) {
    this.#options = options;
    // What a list is opened or made anew for is a deed too.
    this.#freeUntil = performance.now() + (options.deedMs ?? 0);
  }

  /** Goes on the element around the rows. */
  readonly around: Attachment<HTMLElement> = (element) => {
    const listeners = new AbortController();
    const options = { capture: true, passive: true, signal: listeners.signal };
    for (const name of ["pointermove", "pointerdown", "pointerup"] as const)
      element.addEventListener(name, ({ buttons }) => this.#hold(buttons !== 0), options);
    for (const name of ["click", "keydown", "dragend"])
      element.addEventListener(name, () => this.showDeed(), options);
    const drag = () => {
      this.#dragged = true;
    };
    element.addEventListener("dragstart", drag, options);
    element.addEventListener("pointerleave", () => this.#dragged || this.#letGo(), listeners);
    // What is taken out of the page while it is drawn loses the focus in the middle of that.
    const look = () =>
      queueMicrotask(() => {
        this.#typedIn = element.contains(fieldTypedIn());
      });
    for (const name of ["focusin", "focusout"]) element.addEventListener(name, look, options);
    return () => {
      listeners.abort();
      this.#typedIn = false;
      this.#letGo();
    };
  };

  /** Shows what comes of something that the person has done. */
  showDeed(): void {
    this.#freeUntil = performance.now() + (this.#options.deedMs ?? 0);
    this.#letGo();
  }

  /** What to show, called with the newest: while the list is held, what was shown before. */
  last<List>(newest: List): List {
    if (!this.#pointedAt && !this.#typedIn) this.#shown = newest;
    return (this.#shown ?? newest) as List;
  }

  /** The rows to show, called with the newest list. Rows that are new to a held one are not in it. */
  rows<Row extends { id: string }>(newest: readonly Row[]): readonly Row[] {
    const last = this.last(newest);
    if (last === newest) return newest;
    const now = new Map(newest.map((row) => [row.id, row]));
    return last.map((row) => now.get(row.id) ?? row);
  }

  /** During a press or a drag nothing moves, however long it takes. */
  #hold(pressed: boolean): void {
    clearTimeout(this.#timer);
    this.#dragged = false;
    this.#pointedAt = pressed || performance.now() >= this.#freeUntil;
    const { restMs } = this.#options;
    if (!pressed && restMs) this.#timer = setTimeout(() => this.#letGo(), restMs);
  }

  #letGo(): void {
    clearTimeout(this.#timer);
    this.#dragged = false;
    this.#pointedAt = false;
  }
}
