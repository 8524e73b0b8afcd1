import type { Attachment } from "svelte/attachments";

/** Where a box that shows one thing after another was left at each of them. */
export class ScrollPlaces {
  readonly #left = new Map<string, number>();
  #box: HTMLElement | undefined;

  /** Has the box begin where `shown` was left, or at the top when it was not seen yet. */
  at(shown: string): Attachment<HTMLElement> {
    return (box) => {
      const note = () => this.#left.set(shown, box.scrollTop);
      // A box just made begins at the top, unless what it shows has brought itself into sight.
      const place = this.#left.get(shown) ?? (box === this.#box ? 0 : undefined);
      if (place !== undefined) box.scrollTop = place;
      this.#box = box;
      box.addEventListener("scroll", note, { passive: true });
      return () => box.removeEventListener("scroll", note);
    };
  }
}
