import { Bitmap } from "./bitmap";
import type { Matrix } from "./turn";

/** What a part covers of its plate, seen from above, from the lowest corner of its box on. */
export interface Shadow {
  /** In mm. */
  width: number;
  depth: number;
  height: number;
  cells: Bitmap;
}

/** In mm: what is larger lies on no plate, so that of it the box will do. */
export const LARGEST = 1000;

/** In mm: 32-bit coordinates of a turned part may be off by less, and that touches no further cell. */
const GRAIN = 1e-3;

let flat = new Float64Array(0);

/** The shadow of a mesh's corners, nine numbers a triangle, in square cells of `cell` mm. */
export function shadowOf(
  corners: Float32Array,
  turn: Matrix,
  cell: number,
  painter: Painter = touch,
): Shadow {
  const [xx, xy, xz, yx, yy, yz, zx, zy, zz] = turn;
  const count = (corners.length / 3) * 2;
  if (flat.length < count) flat = new Float64Array(count);
  let x0 = Infinity;
  let y0 = Infinity;
  let z0 = Infinity;
  let x1 = -Infinity;
  let y1 = -Infinity;
  let z1 = -Infinity;
  for (let i = 0, o = 0; i < corners.length; i += 3, o += 2) {
    const x = corners[i] as number;
    const y = corners[i + 1] as number;
    const z = corners[i + 2] as number;
    const across = xx * x + xy * y + xz * z;
    const back = yx * x + yy * y + yz * z;
    const up = zx * x + zy * y + zz * z;
    flat[o] = across;
    flat[o + 1] = back;
    if (across < x0) x0 = across;
    if (across > x1) x1 = across;
    if (back < y0) y0 = back;
    if (back > y1) y1 = back;
    if (up < z0) z0 = up;
    if (up > z1) z1 = up;
  }
  const size = { width: x1 - x0, depth: y1 - y0, height: z1 - z0 };
  const cellsIn = (mm: number) => {
    return Math.max(1, Math.ceil((Math.min(LARGEST, mm) - GRAIN) / cell));
  };
  const cells = new Bitmap(cellsIn(size.width), cellsIn(size.depth));
  if (Math.max(size.width, size.depth) > LARGEST) {
    for (let y = 0; y < cells.height; y++) cells.fill(y, 0, cells.width);
  } else {
    paint(cells, flat.subarray(0, count), x0, y0, 1 / cell, 1 / cell, painter);
  }
  return { ...size, cells };
}

/** Which cells a triangle takes; its corners are told in cells. */
type Painter = (
  cells: Bitmap,
  ...corners: [ax: number, ay: number, bx: number, by: number, cx: number, cy: number]
) => void;

/** Paints triangles, the x and y of their corners in turn, from a corner on and so much larger. */
export function paint(
  cells: Bitmap,
  corners: Float64Array,
  x0: number,
  y0: number,
  across: number,
  back: number,
  painter: Painter,
): void {
  for (let i = 0; i < corners.length; i += 6) {
    painter(
      cells,
      ((corners[i] as number) - x0) * across,
      ((corners[i + 1] as number) - y0) * back,
      ((corners[i + 2] as number) - x0) * across,
      ((corners[i + 3] as number) - y0) * back,
      ((corners[i + 4] as number) - x0) * across,
      ((corners[i + 5] as number) - y0) * back,
    );
  }
}

/** By row: from where to where a triangle takes it. */
let least = new Float64Array(0);
let most = new Float64Array(0);

function begin(cells: Bitmap, first: number, last: number): void {
  if (least.length < cells.height) {
    least = new Float64Array(cells.height);
    most = new Float64Array(cells.height);
  }
  // Mostly a few rows, for which the arrays' own `fill` is slower.
  for (let row = first; row <= last; row++) {
    least[row] = Infinity;
    most[row] = -Infinity;
  }
}

function widen(row: number, x: number): void {
  if (x < (least[row] as number)) least[row] = x;
  if (x > (most[row] as number)) most[row] = x;
}

/** Every cell that the triangle touches: parts without such a cell in common are apart. */
const touch: Painter = (cells, ax, ay, bx, by, cx, cy) => {
  const first = Math.floor(Math.min(ay, by, cy) + GRAIN);
  const last = Math.ceil(Math.max(ay, by, cy) - GRAIN) - 1;
  if (last < first) return;
  if (first === last) {
    const from = Math.floor(Math.min(ax, bx, cx) + GRAIN);
    cells.fill(first, from, Math.ceil(Math.max(ax, bx, cx) - GRAIN));
    return;
  }
  begin(cells, first, last);
  touchAlong(first, last, ax, ay, bx, by);
  touchAlong(first, last, bx, by, cx, cy);
  touchAlong(first, last, cx, cy, ax, ay);
  for (let row = first; row <= last; row++) {
    const from = Math.floor((least[row] as number) + GRAIN);
    cells.fill(row, from, Math.ceil((most[row] as number) - GRAIN));
  }
};

function touchAlong(first: number, last: number, ax: number, ay: number, bx: number, by: number) {
  if (ay > by) return touchAlong(first, last, bx, by, ax, ay);
  const slope = by > ay ? (bx - ax) / (by - ay) : 0;
  const end = Math.min(last, Math.floor(by));
  for (let row = Math.max(first, Math.floor(ay)); row <= end; row++) {
    widen(row, ay > row ? ax : ax + (row - ay) * slope);
    widen(row, by < row + 1 ? bx : ax + (row + 1 - ay) * slope);
  }
}

/** In cells: triangles that share an edge leave no slit, however their corners were rounded. */
const SEAM = 1e-4;

/** The cells whose middles the triangle covers: parts with such a cell in common overlap. */
export const cover: Painter = (cells, ax, ay, bx, by, cx, cy) => {
  const first = Math.max(0, Math.ceil(Math.min(ay, by, cy) - 0.5 - SEAM));
  const last = Math.min(cells.height - 1, Math.floor(Math.max(ay, by, cy) - 0.5 + SEAM));
  if (last < first) return;
  begin(cells, first, last);
  coverAlong(first, last, ax, ay, bx, by);
  coverAlong(first, last, bx, by, cx, cy);
  coverAlong(first, last, cx, cy, ax, ay);
  for (let row = first; row <= last; row++) {
    const from = Math.max(0, Math.ceil((least[row] as number) - 0.5 - SEAM));
    cells.fill(row, from, Math.min(cells.width, Math.floor((most[row] as number) + 0.5 + SEAM)));
  }
};

function coverAlong(first: number, last: number, ax: number, ay: number, bx: number, by: number) {
  if (ay > by) return coverAlong(first, last, bx, by, ax, ay);
  const end = Math.min(last, Math.floor(by - 0.5 + SEAM));
  for (let row = Math.max(first, Math.ceil(ay - 0.5 - SEAM)); row <= end; row++) {
    const part = by > ay ? Math.min(1, Math.max(0, (row + 0.5 - ay) / (by - ay))) : 0;
    widen(row, ax + part * (bx - ax));
    if (by - ay < SEAM) widen(row, bx);
  }
}
