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

/** Says where the person last pointed why what they did there failed; nothing when they stopped it. */
export function refusedHere(failure: unknown): void {
  const text = refusalText(failure);
  if (text) refuse(pointer, text);
}
