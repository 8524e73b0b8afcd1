import { untrack } from "svelte";
import type { UidMatch } from "../../protocol";
import { UID_MIN, uidLetters } from "../../rules/uids";
import { history } from "../server/transport";

const MOST = 6;

/** Printed copies by what a person reads off a part, as they type. */
export class UidSearch {
  matches = $state.raw<readonly UidMatch[]>([]);
  /** The letters that these copies' ids hold. */
  letters = $state("");

  /** The latest that was asked for: only its answer is taken. */
  #asked = "";

  constructor(text: () => string) {
    const typed = $derived(uidLetters(text()));
    $effect(() => {
      const letters = typed;
      untrack(() => this.#ask(letters));
    });
    $effect(() => () => {
      this.#asked = "";
    });
  }

  async #ask(letters: string): Promise<void> {
    this.#asked = letters;
    if (letters.length < UID_MIN) {
      this.matches = [];
      return;
    }
    try {
      const { matches } = await history.searchUids({ text: letters, limit: MOST });
      if (letters !== this.#asked) return;
      this.matches = matches;
      this.letters = letters;
    } catch {
      // The copies found last stay, under the letters that they hold.
    }
  }
}

/** An id in capitals, in three: what stands before the letters, they themselves, and the rest. */
export function markedUid(uid: string, letters: string): [string, string, string] {
  const shown = uid.toUpperCase();
  const at = uid.toLowerCase().indexOf(letters);
  if (at < 0 || !letters) return [shown, "", ""];
  const end = at + letters.length;
  return [shown.slice(0, at), shown.slice(at, end), shown.slice(end)];
}
