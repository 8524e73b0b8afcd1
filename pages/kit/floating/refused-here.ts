import { reasonFor } from "../../data/formats";
import type { Point } from "./placement";
import { refusalText, refuse } from "./refusals";
import { shownRefusal } from "./shown-refusal.svelte";

let pointer: Point = { x: 0, y: 0 };

if (typeof window !== "undefined") {
  window.addEventListener(
    "pointermove",
    ({ clientX: x, clientY: y }) => {
      pointer = { x, y };
    },
    { capture: true, passive: true },
  );
}

let last: unknown;

/**
 * Says where the person last pointed why what they did failed; nothing when they stopped it.
 * `what` failed, where the reason alone would not tell.
 */
export function refusedHere(failure: unknown, what = ""): void {
  const text = refusalText(failure);
  // Whoever has said it with all words may have passed it on.
  if (!text || (failure === last && shownRefusal.current)) return;
  last = failure;
  refuse(pointer, what ? reasonFor(what, text) : text);
}
