import type { ChartPointer, TipRow } from "./pointer-tip";

interface PartWords {
  heading: string;
  rows: readonly TipRow[];
}

type Place = Parameters<ChartPointer["show"]>[0];

/**
 * The part of a chart that is told of, whether the pointer or the keys found it. The words stay
 * current when the values change under them. Made by a component, which it ends with.
 */
export class LitPart {
  /** Which part it is, or -1. */
  lit = $state(-1);
  #place = $state.raw<Place>();
  readonly #pointer: () => ChartPointer;

  constructor(
    pointer: () => ChartPointer,
    readonly told: (part: number) => PartWords,
  ) {
    this.#pointer = pointer;
    $effect(() => {
      if (this.lit < 0 || !this.#place) return;
      const { heading, rows } = told(this.lit);
      pointer().show(this.#place, heading, rows);
    });
  }

  show(part: number, place: Place): void {
    this.lit = part;
    this.#place = place;
  }

  hide(): void {
    this.lit = -1;
    this.#pointer().hide();
  }
}
