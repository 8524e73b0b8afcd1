import type { Attachment } from "svelte/attachments";

/** Where a box that shows one thing after another was left at each of them. */
export class ScrollPlaces {
  readonly #left = new Map<string, number>();

  /** Has the box begin where `shown` was left, or at the top when it was not seen yet. */
  at(shown: string): Attachment<HTMLElement> {
    return (box) => {
      const note = () => this.#left.set(shown, box.scrollTop);
      box.scrollTop = this.#left.get(shown) ?? 0;
      box.addEventListener("scroll", note, { passive: true });
      return () => box.removeEventListener("scroll", note);
    };
  }
}
