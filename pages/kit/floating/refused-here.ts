import { reasonFor } from "../../data/formats";
import type { Point } from "./placement";
import { refusalText, refuse } from "./refusals";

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

/**
 * Says where the person last pointed why what they did failed; nothing when they stopped it.
 * `what` failed, where the reason alone would not tell.
 */
export function refusedHere(failure: unknown, what = ""): void {
  const text = refusalText(failure);
  if (text) refuse(pointer, what ? reasonFor(what, text) : text);
}
