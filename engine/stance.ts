import { Bitmap, type Slab, withoutHoles } from "./bitmap";
import { cover, type Shadow, shadowOf } from "./shadow";
import { slabsOf } from "./taken-cells";
import type { Matrix } from "./turn";

/** The side of the cells in which plates are laid out, in mm. */
export const CELL = 1;

/** The side of the cells that tell whether two parts overlap. */
export const FINE = 0.25;

/** A bitmap grown on all sides: its corner lies `margin` cells before that of the first. */
export interface Grown {
  cells: Bitmap;
  margin: number;
}

/** A part as it stands on a plate, wherever that is. */
export class Stance {
  readonly shadow: Shadow;
  #solid: Bitmap | undefined;
  #slabs: Slab[] | undefined;
  #fine: Bitmap | undefined;
  readonly #grown = new Map<number, Grown>();

  constructor(
    readonly yaw: number,
    private readonly corners: Float32Array,
    private readonly turn: Matrix,
  ) {
    this.shadow = shadowOf(corners, turn, CELL);
    const { cells } = this.shadow;
    // A sheet without thickness that stands upright has no shadow, and still takes room.
    if (cells.count() === 0) for (let y = 0; y < cells.height; y++) cells.fill(y, 0, cells.width);
  }

  /** What it covers, in cells of `FINE` mm. */
  get fine(): Bitmap {
    this.#fine ??= shadowOf(this.corners, this.turn, FINE, cover).cells;
    return this.#fine;
  }

  /**
   * The cells that look for room. Small parts find some in the holes of large ones, which are laid
   * first, but nobody looks for a part to put a hole around: without holes it is half the work.
   */
  get solid(): Bitmap {
    this.#solid ??= withoutHoles(this.shadow.cells);
    return this.#solid;
  }

  get slabs(): Slab[] {
    this.#slabs ??= slabsOf(this.solid);
    return this.#slabs;
  }

  /** With all that is less than `by` mm from it. */
  grown(by: number): Grown {
    const known = this.#grown.get(by);
    if (known) return known;
    const made = grown(this.shadow.cells, by);
    this.#grown.set(by, made);
    return made;
  }
}

function grown(cells: Bitmap, by: number): Grown {
  const margin = Math.ceil(by / CELL - 1e-6);
  const all = new Bitmap(cells.width + 2 * margin, cells.height + 2 * margin);
  const slabs = slabsOf(cells);
  for (let dy = -margin; dy <= margin; dy++) {
    // Two cells are as far apart as their nearest sides.
    const aside = Math.max(0, Math.abs(dy) - 1) * CELL;
    const reach = Math.ceil(Math.sqrt(Math.max(0, by * by - aside * aside)) / CELL - 1e-6);
    for (const { x, y, width, height } of slabs) {
      for (let row = y; row < y + height; row++) {
        all.fill(row + dy + margin, x + margin - reach, x + margin + width + reach);
      }
    }
  }
  return { cells: all, margin };
}
