import { isMac } from "../../data/computer.svelte";
import type { ViewKey } from "../view-presets";

const FUNCTION_KEYS: Record<string, ViewKey> = { F2: "f2", F3: "f3", F4: "f4" };

/** Follows the keys whose state no pointer event tells. */
export class HeldKeys {
  /** The Control key itself: a pinch's events are flagged with it as well. */
  control = false;
  readonly #functions = new Set<ViewKey>();

  constructor(page: Document, signal: AbortSignal) {
    const follow = (down: boolean) => (event: KeyboardEvent) => {
      if (event.key === "Control") this.control = down;
      const key = FUNCTION_KEYS[event.key];
      if (key && down) this.#functions.add(key);
      else if (key) this.#functions.delete(key);
    };
    page.addEventListener("keydown", follow(true), { signal });
    page.addEventListener("keyup", follow(false), { signal });
    // Releases in another window are never heard of.
    const forget = () => {
      this.control = false;
      this.#functions.clear();
    };
    page.defaultView?.addEventListener("blur", forget, { signal });
  }

  /** All that are held at an event. Off a Mac the Control key plays the Command key's part. */
  at({ shiftKey, altKey, ctrlKey, metaKey }: MouseEvent): ViewKey[] {
    const keys = [...this.#functions];
    if (shiftKey) keys.push("shift");
    if (altKey) keys.push("alt");
    if (ctrlKey) keys.push(isMac() ? "ctrl" : "command");
    if (metaKey && isMac()) keys.push("command");
    return keys;
  }
}
