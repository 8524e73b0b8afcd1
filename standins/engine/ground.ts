import { Bitmap } from "./bitmap";

/** A rectangle of cells. */
export interface Slab {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** A shape's cells as rectangles: runs that are the same in row after row are one. */
export function slabsOf(shape: Bitmap): Slab[] {
  const slabs: Slab[] = [];
  let open: Slab[] = [];
  for (let y = 0; y < shape.height; y++) {
    const row: Slab[] = [];
    for (let x = 0; x < shape.width; x++) {
      if (!shape.has(x, y)) continue;
      const start = x;
      while (x < shape.width && shape.has(x, y)) x++;
      const above = open.find((slab) => slab.x === start && slab.width === x - start);
      if (above) above.height++;
      row.push(above ?? { x: start, y, width: x - start, height: 1 });
    }
    slabs.push(...open.filter((slab) => !row.includes(slab)));
    open = row;
  }
  return [...slabs, ...open];
}

/** What is taken of a plate while parts are laid on it. */
export class Ground {
  readonly taken: Bitmap;
  /** Reach k: the cells from which on 2^k cells to the right are not all free. */
  #reaches: Bitmap[] = [];
  #scratch: Bitmap;

  constructor(width: number, height: number, like?: Ground) {
    this.taken = new Bitmap(width, height);
    if (like) this.taken.bits.set(like.taken.bits);
    this.#scratch = new Bitmap(width, height);
  }

  copy(): Ground {
    return new Ground(this.taken.width, this.taken.height, this);
  }

  take(cells: Bitmap, x: number, y: number): void {
    this.taken.add(cells, x, y);
    this.changed();
  }

  /** To be told when `taken` was changed by hand. */
  changed(): void {
    this.#reaches = [];
  }

  /**
   * Where a shape of these slabs cannot stand, for all places at once: a cell is set when the shape
   * with its corner there would meet something. Places where it would stick out are not told.
   */
  closed(slabs: readonly Slab[], height: number): Bitmap {
    const rows = this.taken.height - height + 1;
    const closed = new Bitmap(this.taken.width, Math.max(0, rows));
    if (rows <= 0) return closed;
    for (const slab of slabs) {
      const power = 31 - Math.clz32(slab.width);
      const reach = this.#reach(power);
      const end = slab.x + slab.width - (1 << power);
      if (slab.height === 1) {
        merge(closed, 0, reach, slab.y, rows, slab.x);
        if (end !== slab.x) merge(closed, 0, reach, slab.y, rows, end);
        continue;
      }
      const all = rows + slab.height - 1;
      const scratch = this.#scratch;
      scratch.bits.fill(0, 0, all * scratch.across);
      merge(scratch, 0, reach, slab.y, all, slab.x);
      if (end !== slab.x) merge(scratch, 0, reach, slab.y, all, end);
      let step = 1;
      for (; 2 * step <= slab.height; step *= 2) merge(scratch, 0, scratch, step, all - step, 0);
      merge(closed, 0, scratch, 0, rows, 0);
      if (slab.height !== step) merge(closed, 0, scratch, slab.height - step, rows, 0);
    }
    return closed;
  }

  #reach(power: number): Bitmap {
    const known = this.#reaches[power];
    if (known) return known;
    if (power === 0) {
      this.#reaches[0] = this.taken;
      return this.taken;
    }
    const half = this.#reach(power - 1);
    const reach = new Bitmap(half.width, half.height);
    reach.bits.set(half.bits);
    merge(reach, 0, half, 0, half.height, 1 << (power - 1));
    this.#reaches[power] = reach;
    return reach;
  }
}

/** Adds rows of one bitmap to another as wide, moved `shift` cells to the left. */
function merge(
  to: Bitmap,
  toRow: number,
  from: Bitmap,
  fromRow: number,
  rows: number,
  shift: number,
): void {
  const { across, bits: target } = to;
  const source = from.bits;
  const words = shift >>> 5;
  const low = shift & 31;
  const high = 32 - low;
  for (let row = 0; row < rows; row++) {
    const start = (toRow + row) * across;
    const begin = (fromRow + row) * across + words;
    const last = across - words - 1;
    if (low === 0) {
      for (let i = 0; i <= last; i++) {
        target[start + i] = (target[start + i] as number) | (source[begin + i] as number);
      }
      continue;
    }
    for (let i = 0; i < last; i++) {
      target[start + i] =
        (target[start + i] as number) |
        ((source[begin + i] as number) >>> low) |
        ((source[begin + i + 1] as number) << high);
    }
    target[start + last] =
      (target[start + last] as number) | ((source[begin + last] as number) >>> low);
  }
}
