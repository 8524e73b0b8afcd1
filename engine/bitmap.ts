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

  /** Sets rows from one on to those of another that is as wide. */
  put(rows: Bitmap, from: number): void {
    this.bits.set(rows.bits.subarray(0, rows.across * rows.height), from * this.across);
  }

  /** Adds another's cells, its corner at x, y; what lies outside is left out. */
  add(other: Bitmap, x: number, y: number): void {
    const { bits } = this;
    this.#under(other, x, y, (at, word) => {
      bits[at] = (bits[at] as number) | word;
      return true;
    });
  }

  /** How many cells that would add. */
  adding(other: Bitmap, x: number, y: number): number {
    const { bits } = this;
    let count = 0;
    this.#under(other, x, y, (at, word) => {
      count += bitsIn(word & ~(bits[at] as number));
      return true;
    });
    return count;
  }

  /** Whether any cell of another, its corner at x, y, is a cell of this one. */
  meets(other: Bitmap, x: number, y: number): boolean {
    const { bits } = this;
    return !this.#under(other, x, y, (at, word) => ((bits[at] as number) & word) === 0);
  }

  /** Goes through another's words as they lie on this one's, for as long as it is told to. */
  #under(
    other: Bitmap,
    x: number,
    y: number,
    visit: (at: number, word: number) => boolean,
  ): boolean {
    const shift = x & 31;
    const start = x >> 5;
    for (let row = Math.max(0, -y); row < other.height && row + y < this.height; row++) {
      const to = (row + y) * this.across;
      let before = 0;
      for (let i = 0; i <= other.across; i++) {
        const word = i < other.across ? (other.bits[row * other.across + i] as number) : 0;
        // A word moved by 32 stays as it is, hence the two steps.
        const moved = (word << shift) | ((before >>> 1) >>> (31 - shift));
        before = word;
        const column = start + i;
        if (moved === 0 || column < 0 || column >= this.across) continue;
        if (!visit(to + column, moved)) return false;
      }
    }
    return true;
  }

  count(): number {
    return this.bits.reduce((sum, word) => sum + bitsIn(word), 0);
  }
}

/** The same cells with those around which they close. */
export function withoutHoles(cells: Bitmap): Bitmap {
  const { width, height } = cells;
  // One more on each side, so that all that lies outside hangs together.
  const across = width + 2;
  const outside = new Uint8Array(across * (height + 2));
  const reached = [0];
  outside[0] = 1;
  const isFree = (at: number) => {
    const [x, y] = [(at % across) - 1, Math.floor(at / across) - 1];
    return x < 0 || y < 0 || x >= width || y >= height || !cells.has(x, y);
  };
  for (let at = reached.pop(); at !== undefined; at = reached.pop()) {
    for (const next of [at - 1, at + 1, at - across, at + across]) {
      if (outside[next] !== 0 || !isFree(next)) continue;
      outside[next] = 1;
      reached.push(next);
    }
  }
  const solid = new Bitmap(width, height);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!outside[(y + 1) * across + x + 1]) solid.fill(y, x, x + 1);
    }
  }
  return solid;
}

function bitsIn(word: number): number {
  const pairs = word - ((word >>> 1) & 0x55555555);
  const fours = (pairs & 0x33333333) + ((pairs >>> 2) & 0x33333333);
  return Math.imul((fours + (fours >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24;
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
