/** Square cells over the faces that are held up; cell (i, j) is number j * nx + i. */
export interface Grid {
  x0: number;
  y0: number;
  /** Of a cell, in mm. */
  side: number;
  nx: number;
  ny: number;
}

/** What is held up over one cell, the lowest first: the floor below it and its height, in turn. */
export type Spans = readonly number[];

/** In mm: what is no higher above its floor than this gets no support. */
export const ROOM = 0.3;

const MIN_CELL = 1;
const MAX_CELLS = 12_000;
/** Heights over one cell that differ by less, in mm, are one. */
const SAME = 0.05;
/** In cells: heights are taken this far from the middle, where hardly any triangles' edges meet. */
const ASIDE = [0.00137, 0.00241] as const;
/** Triangles seen edge-on from above have no more area than this. */
const EDGE_ON = 1e-9;

/** The grid over the given triangles; `corners` holds nine numbers for each triangle of the part. */
export function gridOf(corners: Float32Array, triangles: readonly number[]): Grid {
  let x0 = Number.POSITIVE_INFINITY;
  let y0 = Number.POSITIVE_INFINITY;
  let x1 = Number.NEGATIVE_INFINITY;
  let y1 = Number.NEGATIVE_INFINITY;
  for (const triangle of triangles) {
    for (let i = 9 * triangle; i < 9 * triangle + 9; i += 3) {
      const x = corners[i] as number;
      const y = corners[i + 1] as number;
      if (x < x0) x0 = x;
      if (x > x1) x1 = x;
      if (y < y0) y0 = y;
      if (y > y1) y1 = y;
    }
  }
  const side = Math.max(MIN_CELL, Math.sqrt(((x1 - x0) * (y1 - y0)) / MAX_CELLS));
  const cells = (length: number) => Math.max(1, Math.ceil(length / side));
  return { x0, y0, side, nx: cells(x1 - x0), ny: cells(y1 - y0) };
}

/** The cell that a point lies over; -1 outside the grid. */
export function cellAt({ x0, y0, side, nx, ny }: Grid, x: number, y: number): number {
  const i = Math.floor((x - x0) / side);
  const j = Math.floor((y - y0) / side);
  return i < 0 || j < 0 || i >= nx || j >= ny ? -1 : j * nx + i;
}

/** Heights over the cells of a grid, any number over each. */
export class Heights {
  readonly grid: Grid;
  /** For each cell its newest height's place, and for each height the one before it; -1 for none. */
  readonly #newest: Int32Array;
  readonly #before: number[] = [];
  readonly #heights: number[] = [];

  constructor(grid: Grid) {
    this.grid = grid;
    this.#newest = new Int32Array(grid.nx * grid.ny).fill(-1);
  }

  /** Those over one cell, the lowest first. */
  over(cell: number): number[] {
    const found: number[] = [];
    for (let k = this.#newest[cell] as number; k >= 0; k = this.#before[k] as number) {
      found.push(this.#heights[k] as number);
    }
    return found.sort((a, b) => a - b);
  }

  /** How many there are over a cell at a height and above. */
  countFrom(cell: number, height: number): number {
    let count = 0;
    for (let k = this.#newest[cell] as number; k >= 0; k = this.#before[k] as number) {
      if ((this.#heights[k] as number) > height - SAME) count++;
    }
    return count;
  }

  /** The highest surface clearly below a height; else, and outside the grid, the plate. */
  floorBelow(cell: number, height: number, plate: number): number {
    let floor = plate;
    for (let k = this.#newest[cell] as number; k >= 0; k = this.#before[k] as number) {
      const surface = this.#heights[k] as number;
      if (surface > floor && surface < height - SAME) floor = surface;
    }
    return floor;
  }

  /** Adds a triangle's height over each cell that it covers; with `merge`, only new heights. */
  scan(corners: Float32Array, triangle: number, merge: boolean): void {
    const { x0, y0, side, nx, ny } = this.grid;
    const at = 9 * triangle;
    // In cells, from near the middle of the first one.
    const x = x0 / side + 0.5 + ASIDE[0];
    const y = y0 / side + 0.5 + ASIDE[1];
    const ax = (corners[at] as number) / side - x;
    const ay = (corners[at + 1] as number) / side - y;
    const bx = (corners[at + 3] as number) / side - x;
    const by = (corners[at + 4] as number) / side - y;
    const cx = (corners[at + 6] as number) / side - x;
    const cy = (corners[at + 7] as number) / side - y;
    const left = Math.max(0, Math.ceil(Math.min(ax, bx, cx)));
    const right = Math.min(nx - 1, Math.floor(Math.max(ax, bx, cx)));
    const front = Math.max(0, Math.ceil(Math.min(ay, by, cy)));
    const back = Math.min(ny - 1, Math.floor(Math.max(ay, by, cy)));
    const area = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay);
    if (left > right || front > back || Math.abs(area) < EDGE_ON) return;
    const az = corners[at + 2] as number;
    const bz = corners[at + 5] as number;
    const cz = corners[at + 8] as number;
    for (let j = front; j <= back; j++) {
      for (let i = left; i <= right; i++) {
        const a = ((bx - i) * (cy - j) - (cx - i) * (by - j)) / area;
        const b = ((cx - i) * (ay - j) - (ax - i) * (cy - j)) / area;
        const c = 1 - a - b;
        if (a < 0 || b < 0 || c < 0) continue;
        this.#add(j * nx + i, a * az + b * bz + c * cz, merge);
      }
    }
  }

  #add(cell: number, height: number, merge: boolean): void {
    const newest = this.#newest[cell] as number;
    for (let k = merge ? newest : -1; k >= 0; k = this.#before[k] as number) {
      if (Math.abs((this.#heights[k] as number) - height) < SAME) return;
    }
    this.#newest[cell] = this.#heights.length;
    this.#before.push(newest);
    // A flat face has one height over all its cells only in 32 bits.
    this.#heights.push(Math.fround(height));
  }
}
