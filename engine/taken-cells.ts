import { Bitmap, largestSquare, type Slab } from "./bitmap";

/**
 * A shape's cells as rectangles: runs that are the same in row after row are one. The first is the
 * largest square in it, as where that has no room the others need not be looked at.
 */
export function slabsOf(shape: Bitmap): Slab[] {
  const slabs = [largestSquare(shape)];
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
  /** By power: the cells from which so many to the right and up are not all free. */
  #reaches: Bitmap[][] = [];

  constructor(width: number, height: number, like?: Ground) {
    this.taken = new Bitmap(width, height);
    if (like) this.taken.bits.set(like.taken.bits);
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
   * within the ground; beyond the cell `last` of a row, where it would stick out, nothing is told.
   */
  closed(slabs: readonly Slab[], from: number, rows: number, last: number): Bitmap {
    const closed = new Bitmap(this.taken.width, rows);
    for (const [i, { x, y, width, height }] of slabs.entries()) {
      if (i > 0 && (i & (i - 1)) === 0 && isFull(closed, last)) return closed;
      // Two stretches of a power of two cover any, as they may overlap; so do four squares.
      const [across, up] = [31 - Math.clz32(width), 31 - Math.clz32(height)];
      const reach = this.#reach(across, up);
      const end = x + width - (1 << across);
      const top = height - (1 << up);
      merge(closed, reach, from + y, rows, x, end);
      if (top > 0) merge(closed, reach, from + y + top, rows, x, end);
    }
    return closed;
  }

  #reach(across: number, up: number): Bitmap {
    if (across === 0 && up === 0) return this.taken;
    this.#reaches[across] ??= [];
    const column = this.#reaches[across] as Bitmap[];
    column[up] ??=
      up > 0
        ? doubled(this.#reach(across, up - 1), 0, 1 << (up - 1))
        : doubled(this.#reach(across - 1, 0), 1 << (across - 1), 0);
    return column[up] as Bitmap;
  }
}

/** With each cell, the one that lies so far to the right and up from it. */
function doubled(half: Bitmap, across: number, up: number): Bitmap {
  const all = new Bitmap(half.width, half.height);
  all.bits.set(half.bits);
  merge(all, half, up, half.height - up, across, across);
  return all;
}

/** Whether the cells of every row up to `last` are set. */
function isFull({ bits, across, height }: Bitmap, last: number): boolean {
  const words = last >>> 5;
  for (let row = 0; row < height; row++) {
    for (let i = 0; i <= words; i++) {
      const wanted = i < words ? -1 : -1 >>> (31 - (last & 31));
      if (~(bits[row * across + i] as number) & wanted) return false;
    }
  }
  return true;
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
