import { KeptChoice } from "../../data/kept-choice.svelte";

/** Whether the 3D view of a bed shows every plate or the one open. */
class PlatesShown {
  readonly #kept = new KeptChoice("quarn.editor.everyplate", ["one", "every"]);
  /** While the queue is arranged, which is a choice of its own. */
  #inQueue = $state(true);
  /** Until the person opens a plate or chooses otherwise: parts that they asked for lie on several. */
  everyForNow = $state(false);

  everyIn(arranging: boolean): boolean {
    if (this.everyForNow) return true;
    return arranging ? this.#inQueue : this.#kept.value === "every";
  }

  setIn(arranging: boolean, every: boolean): void {
    this.everyForNow = false;
    if (arranging) this.#inQueue = every;
    else this.#kept.value = every ? "every" : "one";
  }
}

export const platesShown = new PlatesShown();
