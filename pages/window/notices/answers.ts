import { tick } from "svelte";
import { SvelteMap, SvelteSet } from "svelte/reactivity";
import { message } from "../../data/formats";
import { refusedHere } from "../../kit/floating/refused-here";
import { notifications } from "./notifications.svelte";

export const cardId = (id: string) => `notice-${id}`;

/** Where the list was scrolled on meanwhile. */
function isOutOfSight(id: string): boolean {
  const why = document.getElementById(cardId(id))?.querySelector("[role=alert]");
  if (!why) return false;
  const { left, top, height } = why.getBoundingClientRect();
  return !why.contains(document.elementFromPoint(left + height / 2, top + height / 2));
}

/**
 * How the person's answers went, by notification: its card goes while the answer is out, and is
 * another one when it comes back.
 */
class Answers {
  readonly out = new SvelteSet<string>();
  readonly refused = new SvelteMap<string, string>();

  /** Gives back whether the server took it. */
  async give(id: string, choice: string): Promise<boolean> {
    this.refused.delete(id);
    this.out.add(id);
    try {
      await notifications.answer(id, choice, "popover");
      return true;
    } catch (error) {
      this.refused.set(id, message(error));
      await tick();
      // The bell was closed meanwhile or shows others, and the print goes on as if nobody had answered.
      if (!notifications.shown || isOutOfSight(id)) refusedHere(error, "Your answer was not taken");
      return false;
    } finally {
      this.out.delete(id);
    }
  }
}

export const answers = new Answers();
