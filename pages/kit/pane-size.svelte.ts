import { forget, recall, remember } from "../data/page-storage";
import { clamp } from "./scale";

export type Edge = "left" | "right" | "top" | "bottom";

/** Stands for no largest size. */
export const NO_MAX = 100_000;

const STEP = 16;
const BIG_STEP = 64;

interface Limits {
  size: number;
  min: number;
  max: number;
}

export function isUpright(edge: Edge): boolean {
  return edge === "left" || edge === "right";
}

/** How much the pane grows when its border moves right or down by one pixel. */
export function growth(edge: Edge): 1 | -1 {
  return edge === "right" || edge === "bottom" ? 1 : -1;
}

/** How far a key moves the pane's border to the right or down; undefined for other keys. */
export function keyTravel(edge: Edge, key: string, big: boolean): number | undefined {
  const [back, on] = isUpright(edge) ? ["ArrowLeft", "ArrowRight"] : ["ArrowUp", "ArrowDown"];
  const step = big ? BIG_STEP : STEP;
  if (key === back) return -step;
  if (key === on) return step;
  return undefined;
}

/** A pane's size: the usual one until the person chooses another, which lasts between runs. */
export class PaneSize {
  #key: string;
  #limits: () => Limits;
  #chosen = $state<number>();

  constructor(id: string, limits: () => Limits) {
    this.#key = `mac.pane.${id}`;
    this.#limits = limits;
    const kept = Number(recall(this.#key));
    if (Number.isFinite(kept) && kept > 0) this.#chosen = kept;
  }

  get shown(): number {
    return this.#held(this.#chosen ?? this.#limits().size);
  }

  /** Shows a size without keeping it, while the border is being dragged. */
  try(size: number): void {
    this.#chosen = this.#held(size);
  }

  keep(size: number): void {
    this.try(size);
    remember(this.#key, String(this.#chosen));
  }

  forget(): void {
    this.#chosen = undefined;
    forget(this.#key);
  }

  #held(size: number): number {
    const { min, max } = this.#limits();
    return Math.round(clamp(size, min, max));
  }
}
