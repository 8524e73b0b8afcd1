import { mount } from "svelte";
import { message } from "../../data/formats";
import type { Point } from "./placement";
import Refusal from "./Refusal.svelte";
import { shownRefusal } from "./shown-refusal.svelte";

export { dismiss } from "./shown-refusal.svelte";

let hosted = false;

/** Says at an element, or at a point of the window, why something did not go through. */
export function refuse(at: Element | Point, text: string): void {
  if (typeof document === "undefined") return;
  shownRefusal.current = { at, text };
  if (hosted) return;
  hosted = true;
  mount(Refusal, { target: document.body });
}

/** The words for a failure; none for one that the person asked for by stopping the work. */
export function refusalText(failure: unknown): string {
  const { name, code, rawMessage } = (failure ?? {}) as Record<string, unknown>;
  // The protocol's errors carry their words without the code beside those with it.
  const protocols = typeof rawMessage === "string";
  if (name === "AbortError" || name === "Cancelled" || (protocols && code === CANCELED)) return "";
  if (protocols && rawMessage) return rawMessage;
  if (typeof failure === "string") return failure || WORDLESS;
  const words = (failure as { message?: unknown } | undefined)?.message;
  return (typeof words === "string" && message(new Error(words))) || WORDLESS;
}

const CANCELED = 1;
const WORDLESS = "It did not go through";
