import type { Bitmap } from "../bitmap";
import type { Mesh } from "../mesh";
import { cross, type Vector } from "../vectors";
import type { Flat } from "./flats";

/** In mm off a face: what is nearer belongs to it. */
const OFF = 0.05;

/**
 * Sets the cells of a face that lie inside the part, where another of its solids stands on them: on
 * the way out from there one leaves more solids than one enters. The cells begin at a0 and b0.
 */
export function setBuried(
  cells: Bitmap,
  { corners }: Mesh,
  { normal, plane }: Flat,
  u: Vector,
  [a0, b0]: readonly [number, number],
  cell: number,
): void {
  const v = cross(normal, u);
  const left = new Int8Array(cells.width * cells.height);
  const [a, b, h] = [new Float64Array(3), new Float64Array(3), new Float64Array(3)];
  for (let at = 0; at < corners.length; at += 9) {
    for (let corner = 0; corner < 3; corner++) {
      const x = corners[at + 3 * corner] as number;
      const y = corners[at + 3 * corner + 1] as number;
      const z = corners[at + 3 * corner + 2] as number;
      a[corner] = (u[0] * x + u[1] * y + u[2] * z - a0) / cell;
      b[corner] = (v[0] * x + v[1] * y + v[2] * z - b0) / cell;
      h[corner] = normal[0] * x + normal[1] * y + normal[2] * z - plane - OFF;
    }
    if (Math.max(h[0] as number, h[1] as number, h[2] as number) > 0) {
      count(left, cells.width, cells.height, a, b, h);
    }
  }
  for (let row = 0, at = 0; row < cells.height; row++) {
    for (let column = 0; column < cells.width; column++, at++) {
      if ((left[at] as number) > 0) cells.fill(row, column, column + 1);
    }
  }
}

/** Counts a triangle at the cells under it: one more where it faces out, one less where it faces in. */
function count(
  left: Int8Array,
  width: number,
  height: number,
  a: Float64Array,
  b: Float64Array,
  h: Float64Array,
): void {
  const [a0 = 0, a1 = 0, a2 = 0] = a;
  const [b0 = 0, b1 = 0, b2 = 0] = b;
  const [h0 = 0, h1 = 0, h2 = 0] = h;
  const twice = (a1 - a0) * (b2 - b0) - (a2 - a0) * (b1 - b0);
  if (twice === 0) return;
  const along = ((h1 - h0) * (b2 - b0) - (h2 - h0) * (b1 - b0)) / twice;
  const up = ((a1 - a0) * (h2 - h0) - (a2 - a0) * (h1 - h0)) / twice;
  const last = Math.min(height - 1, Math.floor(Math.max(b0, b1, b2) - 0.5));
  for (let row = Math.max(0, Math.ceil(Math.min(b0, b1, b2) - 0.5)); row <= last; row++) {
    const y = row + 0.5;
    let [from, to] = [Infinity, -Infinity];
    for (let edge = 0; edge < 3; edge++) {
      const x = crossing(a, b, edge, (edge + 1) % 3, y);
      if (Number.isNaN(x)) continue;
      from = Math.min(from, x);
      to = Math.max(to, x);
    }
    const end = Math.min(width, Math.ceil(to - 0.5));
    for (let column = Math.max(0, Math.ceil(from - 0.5)); column < end; column++) {
      if (h0 + along * (column + 0.5 - a0) + up * (y - b0) <= 0) continue;
      const at = row * width + column;
      left[at] = (left[at] as number) + Math.sign(twice);
    }
  }
}

/** Where an edge crosses a height; the same from both sides, so that no cell counts twice. */
function crossing(a: Float64Array, b: Float64Array, from: number, to: number, y: number): number {
  const [low, high] = (b[from] as number) < (b[to] as number) ? [from, to] : [to, from];
  const [start, end] = [b[low] as number, b[high] as number];
  if (start > y || end <= y) return Number.NaN;
  return (
    (a[low] as number) + ((y - start) / (end - start)) * ((a[high] as number) - (a[low] as number))
  );
}
