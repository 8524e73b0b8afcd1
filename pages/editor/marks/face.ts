import { margin } from "../../../geometry/letters";
import type { MarkPlace } from "../../../protocol";
import type { Point } from "../engine-calls/marks";
import { MAX_CAP, MIN_CAP } from "./cap-height";
import { type Box, boxAt, type FaceSpot, originOf, spotOf } from "./mark-place";

/** Normals of one face: at most 1.8 degrees apart. */
const NORMAL_TOL = 0.9995;
/** In mm, as are all lengths here. */
const PLANE_TOL = 0.02;
/** So much more than its margin a mark needs, so that rounding never takes it over an edge. */
const SAFETY = 0.03;
const CELL = 2;
/** How far apart spots of a box are looked at: a notch at its edge is found sooner than one inside. */
const EDGE_STEP = 0.25;
const INNER_STEP = 0.6;
const HALVINGS = 18;
/** A spot this near to a triangle's edge, in square mm, is on it. */
const ON_EDGE = 1e-7;

/** The triangles of the flat face through a point. `normals` and `planes` are those of the part's mesh. */
export function faceTriangles(
  normals: ArrayLike<number>,
  planes: ArrayLike<number>,
  normal: Point,
  at: Point,
): number[] {
  const plane = normal.x * at.x + normal.y * at.y + normal.z * at.z;
  const found: number[] = [];
  for (let t = 0; t < planes.length; t++) {
    const [x = 0, y = 0, z = 0] = [normals[3 * t], normals[3 * t + 1], normals[3 * t + 2]];
    const isAlong = normal.x * x + normal.y * y + normal.z * z >= NORMAL_TOL;
    if (isAlong && Math.abs((planes[t] ?? 0) - plane) <= PLANE_TOL) found.push(t);
  }
  return found;
}

const cellAt = (i: number, j: number) => i * 65_536 + j;

/** A flat face laid out in the frame of a mark on it. */
export class Face {
  /** For each triangle its corners: a and b of one after another. */
  readonly #corners: Float64Array;
  /** The triangles near each spot, by its cell. */
  readonly #cells = new Map<number, number[]>();

  /** `positions` holds nine numbers for each triangle of the part. */
  constructor(positions: ArrayLike<number>, triangles: readonly number[], place: MarkPlace) {
    const origin = originOf(place);
    this.#corners = new Float64Array(triangles.length * 6);
    for (const [t, triangle] of triangles.entries()) {
      for (let corner = 0; corner < 3; corner++) {
        const i = triangle * 9 + corner * 3;
        const point = { x: positions[i] ?? 0, y: positions[i + 1] ?? 0, z: positions[i + 2] ?? 0 };
        const { a, b } = spotOf(place, origin, point);
        this.#corners.set([a, b], t * 6 + corner * 2);
      }
      this.#enter(t);
    }
  }

  #enter(t: number): void {
    const [a0 = 0, b0 = 0, a1 = 0, b1 = 0, a2 = 0, b2 = 0] = this.#corners.subarray(t * 6);
    const cell = (value: number) => Math.floor(value / CELL);
    for (let i = cell(Math.min(a0, a1, a2)); i <= cell(Math.max(a0, a1, a2)); i++) {
      for (let j = cell(Math.min(b0, b1, b2)); j <= cell(Math.max(b0, b1, b2)); j++) {
        const near = this.#cells.get(cellAt(i, j));
        if (near) near.push(t);
        else this.#cells.set(cellAt(i, j), [t]);
      }
    }
  }

  /** The spot is on the face, or on its edge. */
  covers(a: number, b: number): boolean {
    const near = this.#cells.get(cellAt(Math.floor(a / CELL), Math.floor(b / CELL)));
    return near?.some((t) => this.#isOn(t, a, b)) ?? false;
  }

  #isOn(t: number, a: number, b: number): boolean {
    // Thousands of spots are looked at while a mark is dragged, so nothing is made here.
    const at = this.#corners;
    const i = t * 6;
    const a0 = at[i] as number;
    const b0 = at[i + 1] as number;
    const a1 = at[i + 2] as number;
    const b1 = at[i + 3] as number;
    const a2 = at[i + 4] as number;
    const b2 = at[i + 5] as number;
    const d0 = (a1 - a0) * (b - b0) - (b1 - b0) * (a - a0);
    const d1 = (a2 - a1) * (b - b1) - (b2 - b1) * (a - a1);
    const d2 = (a0 - a2) * (b - b2) - (b0 - b2) * (a - a2);
    return Math.min(d0, d1, d2) >= -ON_EDGE || Math.max(d0, d1, d2) <= ON_EDGE;
  }

  /** A box with its lower left corner at a spot lies on the face, with the margin of its cap height. */
  fits(a: number, b: number, w: number, h: number, cap: number): boolean {
    const border = margin(cap) + SAFETY;
    const [x0, y0] = [a - border, b - border];
    const [width, height] = [w + 2 * border, h + 2 * border];
    const steps = (length: number, step: number) => Math.max(2, Math.ceil(length / step));
    const covers = (i: number, nx: number, j: number, ny: number) =>
      this.covers(x0 + (width * i) / nx, y0 + (height * j) / ny);

    const [ex, ey] = [steps(width, EDGE_STEP), steps(height, EDGE_STEP)];
    for (let i = 0; i <= ex; i++) if (!covers(i, ex, 0, 1) || !covers(i, ex, 1, 1)) return false;
    for (let j = 0; j <= ey; j++) if (!covers(0, 1, j, ey) || !covers(1, 1, j, ey)) return false;
    const [ix, iy] = [steps(width, INNER_STEP), steps(height, INNER_STEP)];
    for (let i = 1; i < ix; i++)
      for (let j = 1; j < iy; j++) if (!covers(i, ix, j, iy)) return false;
    return true;
  }
}

/**
 * The cap height that comes nearest to the one wanted, with the mark's lower left corner where it is.
 * `box` is the mark's at its present `cap`, which stays when the mark does not fit as it is either.
 */
export function resize(face: Face, corner: FaceSpot, box: Box, cap: number, want: number): number {
  const fits = (size: number) => {
    const { w, h } = boxAt(box, cap, size);
    return face.fits(corner.a, corner.b, w, h, size);
  };
  const wanted = Math.min(Math.max(want, MIN_CAP), MAX_CAP);
  if (fits(wanted)) return wanted;
  if (!fits(cap)) return cap;
  let [good, bad] = [cap, wanted];
  for (let i = 0; i < HALVINGS; i++) {
    const middle = (good + bad) / 2;
    if (fits(middle)) good = middle;
    else bad = middle;
  }
  return Math.floor(good * 1000) / 1000;
}
