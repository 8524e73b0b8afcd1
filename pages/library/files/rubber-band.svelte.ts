import { type Band, type Box, band, banded, how, type Mode, type Swept, swept } from "./band";
import type { Modifiers, Order, Picks } from "./picks";

/** The pointer must have gone further than this, across and down together, in pixels. */
const STILL = 3;

interface Drawn {
  readonly boxes: readonly Box[];
  readonly order: Order;
  picks: Picks;
}

/** A rectangle that is drawn over empty space and picks what it touches. */
export class RubberBand {
  #band = $state.raw<Band>();
  #moved = $state(false);
  #hit = $state.raw<Swept>({ hit: [] });
  #mode: Mode = "pick";
  readonly #drawn: Drawn;

  /** The rectangle, once the pointer has moved. */
  readonly shown = $derived(this.#moved ? this.#band : undefined);
  /** Tells what shows as picked, also while a band is drawn. */
  readonly picks = $derived.by(() => {
    const { picked } = this.#drawn.picks;
    return this.shown ? banded(picked, this.#hit.hit, this.#mode) : (id: string) => picked.has(id);
  });

  constructor(drawn: Drawn) {
    this.#drawn = drawn;
  }

  get open(): boolean {
    return this.#band !== undefined;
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
    if (this.#moved) this.#hit = swept(this.#drawn.boxes, this.#band);
  }

  release(): void {
    const { boxes, order, picks } = this.#drawn;
    // One that never moved touches nothing: it is a click on empty space.
    const touched = this.shown ? swept(boxes, this.shown) : { hit: [] };
    if (this.#band) this.#drawn.picks = band(picks, touched, this.#mode, order);
    this.cancel();
  }

  cancel(): void {
    this.#band = undefined;
    this.#moved = false;
  }
}
