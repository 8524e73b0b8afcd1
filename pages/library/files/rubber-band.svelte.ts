import { type Band, band, banded, how, type Mode, type Swept, swept } from "./band";
import type { Listing } from "./listing.svelte";
import type { Modifiers } from "./picks";
import type { Shown } from "./shown.svelte";

/** The pointer must have gone further than this, across and down together, in pixels. */
const STILL = 3;

/** A rectangle that is drawn over empty space and picks what it touches. */
export class RubberBand {
  #band = $state.raw<Band>();
  #moved = $state(false);
  #hit = $state.raw<Swept>({ hit: [] });
  #mode: Mode = "pick";
  readonly #shown: Shown;
  readonly #listing: Listing;

  /** The rectangle, once the pointer has moved. */
  readonly shown = $derived(this.#moved ? this.#band : undefined);
  /** Tells what shows as picked, also while a band is drawn. */
  readonly picks = $derived.by(() => {
    const { picked } = this.#shown.picks;
    return this.shown ? banded(picked, this.#hit.hit, this.#mode) : (id: string) => picked.has(id);
  });

  constructor(shown: Shown, listing: Listing) {
    this.#shown = shown;
    this.#listing = listing;
  }

  start(x: number, y: number, held: Modifiers): void {
    this.#mode = how(held);
    this.#band = { x0: x, y0: y, x1: x, y1: y };
    this.#moved = false;
    this.#hit = { hit: [] };
  }

  move(x: number, y: number): void {
    if (!this.#band) return;
    this.#band = { ...this.#band, x1: x, y1: y };
    const { x0, y0 } = this.#band;
    this.#moved ||= Math.abs(x - x0) + Math.abs(y - y0) > STILL;
    if (this.#moved) this.#hit = swept(this.#listing.layout.boxes, this.#band);
  }

  release(): void {
    const { drawn, layout } = this.#listing;
    // One that never moved touches nothing: it is a click on empty space.
    const touched = this.shown ? swept(layout.boxes, this.shown) : { hit: [] };
    if (this.#band) this.#shown.picks = band(this.#shown.picks, touched, this.#mode, drawn);
    this.cancel();
  }

  cancel(): void {
    this.#band = undefined;
    this.#moved = false;
  }
}
