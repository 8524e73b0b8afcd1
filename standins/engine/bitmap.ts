/** Cells in rows of 32-bit words; the lowest bit of a row's first word is its first cell. */
export class Bitmap {
  /** Words in a row. */
  readonly across: number;
  readonly bits: Uint32Array;

  constructor(
    readonly width: number,
    readonly height: number,
  ) {
    this.across = (width + 31) >>> 5;
    // A row more, so that whoever reads ahead of the last cell finds nothing.
    this.bits = new Uint32Array(this.across * (height + 1) + 1);
  }

  has(x: number, y: number): boolean {
    const word = this.bits[y * this.across + (x >>> 5)] as number;
    return ((word >>> (x & 31)) & 1) === 1;
  }

  /** Sets the cells of row y from `from` up to but not including `to`. */
  fill(y: number, from: number, to: number): void {
    if (to <= from) return;
    const first = y * this.across + (from >>> 5);
    const last = y * this.across + ((to - 1) >>> 5);
    const head = -1 << (from & 31);
    const tail = -1 >>> (31 - ((to - 1) & 31));
    if (first === last) {
      this.bits[first] = (this.bits[first] as number) | (head & tail);
      return;
    }
    this.bits[first] = (this.bits[first] as number) | head;
    this.bits.fill(0xffffffff, first + 1, last);
    this.bits[last] = (this.bits[last] as number) | tail;
  }

  /** Adds another's cells, its corner at x, y; what lies outside is left out. */
  add(other: Bitmap, x: number, y: number): void {
    const shift = x & 31;
    const start = x >> 5;
    for (let row = Math.max(0, -y); row < other.height && row + y < this.height; row++) {
      const to = (row + y) * this.across;
      const from = row * other.across;
      for (let i = 0; i < other.across; i++) {
        const word = other.bits[from + i] as number;
        if (word === 0) continue;
        const at = start + i;
        if (at >= 0 && at < this.across) {
          this.bits[to + at] = (this.bits[to + at] as number) | (word << shift);
        }
        if (shift > 0 && at + 1 >= 0 && at + 1 < this.across) {
          this.bits[to + at + 1] = (this.bits[to + at + 1] as number) | (word >>> (32 - shift));
        }
      }
    }
  }

  /** Whether any cell of another, its corner at x, y, is a cell of this one. */
  meets(other: Bitmap, x: number, y: number): boolean {
    const shift = x & 31;
    const start = x >> 5;
    for (let row = Math.max(0, -y); row < other.height && row + y < this.height; row++) {
      const to = (row + y) * this.across;
      const from = row * other.across;
      for (let i = 0; i < other.across; i++) {
        const word = other.bits[from + i] as number;
        if (word === 0) continue;
        const at = start + i;
        if (at >= 0 && at < this.across && (this.bits[to + at] as number) & (word << shift)) {
          return true;
        }
        if (
          shift > 0 &&
          at + 1 >= 0 &&
          at + 1 < this.across &&
          (this.bits[to + at + 1] as number) & (word >>> (32 - shift))
        ) {
          return true;
        }
      }
    }
    return false;
  }

  count(): number {
    let count = 0;
    for (let word of this.bits) {
      word -= (word >>> 1) & 0x55555555;
      word = (word & 0x33333333) + ((word >>> 2) & 0x33333333);
      count += (((word + (word >>> 4)) & 0x0f0f0f0f) * 0x01010101) >>> 24;
    }
    return count;
  }
}

/** A rectangle of cells. */
export interface Slab {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The largest square of cells that are set. */
export function largestSquare(bitmap: Bitmap): Slab {
  /** By column: how large a square ends there, in the row above and then in this one. */
  const sides = new Uint16Array(bitmap.width + 1);
  let [x0, y0, largest] = [0, 0, 0];
  for (let y = 0; y < bitmap.height; y++) {
    let before = 0;
    for (let x = 0; x < bitmap.width; x++) {
      const above = sides[x + 1] as number;
      const side = bitmap.has(x, y) ? 1 + Math.min(before, above, sides[x] as number) : 0;
      before = above;
      sides[x + 1] = side;
      if (side > largest) [x0, y0, largest] = [x - side + 1, y - side + 1, side];
    }
  }
  return { x: x0, y: y0, width: largest, height: largest };
}
