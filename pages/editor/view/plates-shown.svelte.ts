import { KeptChoice } from "../../data/kept-choice.svelte";

/** Whether the 3D view of a bed shows every plate or the one open. */
class PlatesShown {
  readonly #kept = new KeptChoice("quarn.editor.everyplate", ["one", "every"]);
  /** While the queue is arranged, which is a choice of its own. */
  #inQueue = $state(true);

  everyIn(arranging: boolean): boolean {
    return arranging ? this.#inQueue : this.#kept.value === "every";
  }

  setIn(arranging: boolean, every: boolean): void {
    if (arranging) this.#inQueue = every;
    else this.#kept.value = every ? "every" : "one";
  }
}

export const platesShown = new PlatesShown();
