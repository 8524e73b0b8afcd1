import { reasonFor } from "../../data/formats";
import { pointerAt } from "../pointer";
import { refusalText, refuse } from "./refusals";
import { shownRefusal } from "./shown-refusal.svelte";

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
  refuse(pointerAt(), what ? reasonFor(what, text) : text);
}
