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
   * Where a shape of these slabs cannot stand, for many places at once: a cell of row y is set when
   * the shape with its corner there, in row `from` + y, would meet something. The shape is to end
   * within the ground; where it would stick out to the right is not told.
   */
  closed(slabs: readonly Slab[], from: number, rows: number): Bitmap {
    const closed = new Bitmap(this.taken.width, rows);
    for (const { x, y, width, height } of slabs) {
      // Two stretches of a power of two cover any, as they may overlap.
      const power = 31 - Math.clz32(width);
      const reach = this.#reach(power);
      const last = x + width - (1 << power);
      if (height === 1) {
        merge(closed, reach, from + y, rows, x, last);
        continue;
      }
      const scratch = this.#scratch;
      const all = rows + height - 1;
      scratch.bits.fill(0, 0, all * scratch.across);
      merge(scratch, reach, from + y, all, x, last);
      let step = 1;
      for (; 2 * step <= height; step *= 2) merge(scratch, scratch, step, all - step, 0, 0);
      merge(closed, scratch, 0, rows, 0, 0);
      merge(closed, scratch, height - step, rows, 0, 0);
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
    merge(reach, half, 0, half.height, 0, 1 << (power - 1));
    this.#reaches[power] = reach;
    return reach;
  }
}

/**
 * Adds rows of one bitmap, from `row` on, to the first ones of another as wide: twice, moved to the
 * left by `a` and by `b` cells. What comes in at the right is the next row's, where no shape fits.
 */
function merge(to: Bitmap, from: Bitmap, row: number, rows: number, a: number, b: number): void {
  const target = to.bits;
  const source = from.bits;
  const count = rows * to.across;
  const first = row * to.across + (a >>> 5);
  const second = row * to.across + (b >>> 5);
  // A word moved by 32 stays as it is, hence the two steps.
  const [lowA, highA] = [a & 31, 31 - (a & 31)];
  const [lowB, highB] = [b & 31, 31 - (b & 31)];
  let wordA = source[first] as number;
  let wordB = source[second] as number;
  for (let i = 0; i < count; i++) {
    const nextA = source[first + i + 1] as number;
    const nextB = source[second + i + 1] as number;
    target[i] =
      (target[i] as number) |
      (wordA >>> lowA) |
      ((nextA << highA) << 1) |
      (wordB >>> lowB) |
      ((nextB << highB) << 1);
    wordA = nextA;
    wordB = nextB;
  }
}
