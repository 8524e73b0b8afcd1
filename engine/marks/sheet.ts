import { Bitmap } from "../bitmap";
import type { Mesh } from "../mesh";
import { nearest } from "../nearest";
import type { Quaternion } from "../records";
import { cover, LARGEST, paint } from "../shadow";
import { Ground } from "../taken-cells";
import { cross, dot, sum, times, type Vector } from "../vectors";
import { setBuried } from "./buried";
import { cornersOn, type Flat, flatsOf } from "./flats";
import { boxOn, isBeside, type Lying } from "./lying";
import { straightOn, upwards } from "./reading";

/** The side of a sheet's cells, in mm, and of those that tell where a mark just fits. */
const CELL = 0.25;
const FINE = 0.05;

/** A point of a sheet, in mm. */
export type Spot = readonly [a: number, b: number];

/** A flat face laid out as one reads on it: a runs with the text and b up. */
export class Sheet {
  /** The middle of its surface. */
  readonly middle: Spot;
  /** What is free of it, in mm². */
  readonly area: number;
  readonly #mesh: Mesh;
  readonly #v: Vector;
  /** Its lowest a and b. */
  readonly #corner: Spot;
  readonly #ground: Ground;

  constructor(
    mesh: Mesh,
    readonly flat: Flat,
    readonly u: Vector,
  ) {
    this.#mesh = mesh;
    this.#v = cross(flat.normal, u);
    const corners = cornersOn(mesh, flat, u, this.#v);
    let [a0, b0, a1, b1] = [Infinity, Infinity, -Infinity, -Infinity];
    let [middleA, middleB] = [0, 0];
    for (let i = 0; i < corners.length; i += 2) {
      const [a, b] = [corners[i] as number, corners[i + 1] as number];
      const triangle = flat.triangles[Math.floor(i / 6)] as number;
      const share = (mesh.solid.areas[triangle] as number) / flat.area / 3;
      middleA += share * a;
      middleB += share * b;
      [a0, a1] = [Math.min(a0, a), Math.max(a1, a)];
      [b0, b1] = [Math.min(b0, b), Math.max(b1, b)];
    }
    this.middle = [middleA, middleB];
    this.#corner = [a0, b0];
    this.#ground = new Ground(Math.ceil((a1 - a0) / CELL), Math.ceil((b1 - b0) / CELL));
    const { taken } = this.#ground;
    this.#paint(taken, corners);
    // What is no face is taken.
    for (const [i, word] of taken.bits.entries()) taken.bits[i] = ~word;
    setBuried(taken, mesh, flat, u, this.#corner, CELL);
    this.area = (taken.width * taken.height - taken.count()) * CELL * CELL;
  }

  spotOf(point: Vector): Spot {
    return [dot(this.u, point), dot(this.#v, point)];
  }

  /**
   * A mark of this size where its middle is nearest to a spot, `clear` mm of the face around it and
   * none of the others there.
   */
  place(
    size: Pick<Lying, "w" | "h" | "capHeight">,
    clear: number,
    near: Spot,
    others: readonly Lying[],
  ): Lying | undefined {
    const ground = this.#without(others);
    const [a0, b0] = this.#corner;
    const { normal, plane } = this.flat;
    for (let spare = 0; ; spare++) {
      const cells = (side: number) => Math.ceil((side + 2 * clear) / CELL) + spare;
      const [width, height] = [cells(size.w), cells(size.h)];
      const corner = nearest(
        ground,
        { slabs: [{ x: 0, y: 0, width, height }], width, height },
        (near[0] - a0) / CELL - width / 2,
        (near[1] - b0) / CELL - height / 2,
      );
      if (!corner) return undefined;
      const origin = sum(
        times(this.u, a0 + (corner.x + width / 2) * CELL - size.w / 2),
        times(this.#v, b0 + (corner.y + height / 2) * CELL - size.h / 2),
        times(normal, plane),
      );
      const lying = { ...size, origin, u: this.u, normal };
      // Cells on the rim are only partly of the face: with one more on each side that does no harm.
      if (spare === 2 || isOn(this.#mesh, this.flat, lying, clear, FINE)) return lying;
    }
  }

  #without(others: readonly Lying[]): Ground {
    const here = others.filter((other) => isBeside(other, this.flat));
    if (here.length === 0) return this.#ground;
    const ground = this.#ground.copy();
    for (const other of here) this.#paint(ground.taken, boxOn(other, this.u, this.#v));
    return ground;
  }

  #paint(cells: Bitmap, corners: Float64Array): void {
    paint(cells, corners, ...this.#corner, 1 / CELL, 1 / CELL, cover);
  }
}

/** The most turns for which a face's sheets are kept: each takes up to a megabyte. */
const MOST = 8;

const sheets = new WeakMap<Flat, Map<string, Sheet[]>>();

const canBeLaid = (mesh: Mesh, flat: Flat) =>
  flat.triangles.length > 0 && Math.max(...mesh.size) <= LARGEST;

/** A face for text that runs along `u`. */
export const sheetAlong = (mesh: Mesh, flat: Flat, u: Vector): Sheet[] =>
  canBeLaid(mesh, flat) ? [new Sheet(mesh, flat, u)] : [];

/** A face of a part that lies so, to be read straight, and turned by a quarter. */
export function sheetsOf(mesh: Mesh, flat: Flat, rotation: Quaternion): Sheet[] {
  if (!canBeLaid(mesh, flat)) return [];
  const known = sheets.get(flat) ?? new Map<string, Sheet[]>();
  sheets.set(flat, known);
  const key = JSON.stringify(rotation);
  const told = known.get(key);
  if (told) return told;
  const u = straightOn(mesh, flat, rotation);
  const made = [u, cross(flat.normal, u)].map((way) => new Sheet(mesh, flat, way));
  if (known.size >= MOST) known.clear();
  known.set(key, made);
  return made;
}

/** In parts of the largest: faces this near to it are as good as equal. */
const EQUAL = 0.98;

/** The largest face first; of equal ones the one that is free, and of those the upper. */
export function byPreference(mesh: Mesh, rotation: Quaternion): Flat[] {
  const flats = flatsOf(mesh);
  const most = flats[0]?.area ?? 0;
  const worth = new Map(
    flats.map((flat) => {
      const [sheet] = flat.area > EQUAL * most ? sheetsOf(mesh, flat, rotation) : [];
      return [flat, (sheet?.area ?? flat.area) * (1 + 0.001 * upwards(flat, rotation))];
    }),
  );
  return flats.toSorted((a, b) => (worth.get(b) as number) - (worth.get(a) as number));
}

/** Whether a face takes a mark with `clear` mm around it. */
export function isOn(mesh: Mesh, flat: Flat, mark: Lying, clear: number, cell = CELL): boolean {
  const v = cross(mark.normal, mark.u);
  const box = under(mark, clear, cornersOn(mesh, flat, mark.u, v), cell);
  return box.count() === box.width * box.height;
}

/** Whether two marks overlap. */
export function meets(mark: Lying, other: Lying): boolean {
  const face = { normal: mark.normal, plane: dot(mark.origin, mark.normal) };
  if (!isBeside(other, face)) return false;
  return under(mark, 0, boxOn(other, mark.u, cross(mark.normal, mark.u))).count() > 0;
}

/** The cells of a mark's box, and `clear` mm around it, that triangles cover. */
function under(
  { origin, u, normal, w, h }: Lying,
  clear: number,
  corners: Float64Array,
  cell = CELL,
): Bitmap {
  const [across, up] = [w + 2 * clear, h + 2 * clear];
  const box = new Bitmap(Math.ceil(across / cell), Math.ceil(up / cell));
  const [a, b] = [dot(u, origin) - clear, dot(cross(normal, u), origin) - clear];
  paint(box, corners, a, b, box.width / across, box.height / up, cover);
  return box;
}
