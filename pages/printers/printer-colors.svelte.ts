import { recall, remember, whenKept } from "../data/page-storage";
import { keeping } from "../server/compare";
import { live } from "../server/live.svelte";
import {
  assign,
  type Chosen,
  type PaletteColor,
  paletteColor,
  parseChosen,
} from "./printer-palette";

const KEY = "quarn.printerColors";

/** The colour each printer is shown in, on every page. */
export class PrinterColors {
  chosen = $state.raw<Chosen>(parseChosen(recall(KEY)));
  // The printers change every second, their colours hardly ever.
  shown = $derived.by(keeping(() => assign(live.printers.map(({ id }) => id).sort(), this.chosen)));

  constructor() {
    whenKept(KEY, () => {
      this.chosen = { ...this.chosen, ...parseChosen(recall(KEY)) };
    });
    $effect.root(() => {
      $effect(() => this.keep());
    });
  }

  of(id: string): PaletteColor {
    return paletteColor(this.shown[id]);
  }

  set(id: string, color: string): void {
    this.#store({ ...this.chosen, ...parseChosen(recall(KEY)), [id]: color });
  }

  /** A printer seen for the first time keeps the colour it was given then. */
  keep(): void {
    if (!live.printersKnown) return;
    if (Object.keys(this.shown).every((id) => this.chosen[id] === this.shown[id])) return;
    // Another page may have kept some meanwhile; its word stands.
    this.#store({ ...this.chosen, ...this.shown, ...parseChosen(recall(KEY)) });
  }

  #store(chosen: Chosen): void {
    this.chosen = chosen;
    remember(KEY, JSON.stringify(chosen));
  }
}

export const printerColors = new PrinterColors();
