import type { Quaternion } from "../../../pages/editor/engine/records";
import { Bitmap } from "../bitmap";
import { Ground } from "../ground";
import type { Mesh } from "../mesh";
import { nearest } from "../nearest";
import { cover, paint } from "../shadow";
import { cross, dot, minus, sum, times, type Vector } from "../vectors";
import { cornersIn, type Flat } from "./flats";
import { cornersOf, type Lying } from "./lying";
import { straightOn } from "./reading";

/** The side of a sheet's cells, in mm. */
const CELL = 0.25;

/** A point of a sheet, in mm. */
export type Spot = readonly [a: number, b: number];

/** A flat face laid out as one reads on it: a runs with the text and b up. */
export class Sheet {
  /** The middle of its surface. */
  readonly middle: Spot;
  readonly #v: Vector;
  readonly #corner: Spot;
  readonly #ground: Ground;

  constructor(
    mesh: Mesh,
    readonly flat: Flat,
    readonly u: Vector,
  ) {
    this.#v = cross(flat.normal, u);
    const corners = cornersIn(mesh, flat).map((corner) => this.spotOf(corner));
    const [across, up] = [corners.map(([a]) => a), corners.map(([, b]) => b)];
    this.#corner = [least(across), least(up)];
    const weigh = (at: number[]) =>
      at.reduce((sum, part, i) => {
        const triangle = flat.triangles[Math.floor(i / 3)] as number;
        return sum + (part * (mesh.solid.areas[triangle] as number)) / 3;
      }, 0) / flat.area;
    this.middle = [weigh(across), weigh(up)];
    const cells = (at: number[]) => Math.max(1, Math.ceil((most(at) - least(at)) / CELL));
    const face = new Bitmap(cells(across), cells(up));
    this.#paint(face, corners);
    this.#ground = new Ground(face.width, face.height);
    this.#ground.taken.bits.set(face.bits.map((word) => ~word));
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
    // One cell more on each side, as those on the rim are only partly of the face.
    const cells = (side: number) => Math.ceil((side + 2 * clear) / CELL) + 2;
    const [width, height] = [cells(size.w), cells(size.h)];
    const [a0, b0] = this.#corner;
    const corner = nearest(
      this.#without(others),
      { slabs: [{ x: 0, y: 0, width, height }], width, height },
      (near[0] - a0) / CELL - width / 2,
      (near[1] - b0) / CELL - height / 2,
    );
    if (!corner) return undefined;
    const { normal, plane } = this.flat;
    const origin = sum(
      times(this.u, a0 + (corner.x + width / 2) * CELL - size.w / 2),
      times(this.#v, b0 + (corner.y + height / 2) * CELL - size.h / 2),
      times(normal, plane),
    );
    return { ...size, origin, u: this.u, normal };
  }

  #without(others: readonly Lying[]): Ground {
    const { normal, plane } = this.flat;
    const here = others.filter(
      (other) =>
        dot(other.normal, normal) > 0.99 && Math.abs(dot(other.origin, normal) - plane) < 0.1,
    );
    if (here.length === 0) return this.#ground;
    const ground = this.#ground.copy();
    for (const other of here) {
      const [a, b, c, d] = cornersOf(other).map((corner) => this.spotOf(corner)) as [
        Spot,
        Spot,
        Spot,
        Spot,
      ];
      this.#paint(ground.taken, [a, b, c, a, c, d]);
    }
    return ground;
  }

  #paint(cells: Bitmap, corners: Spot[]): void {
    paint(cells, Float64Array.from(corners.flat()), ...this.#corner, 1 / CELL, 1 / CELL, cover);
  }
}

const sheets = new WeakMap<Flat, Map<string, Sheet>>();

/** A face of a part that lies so, to be read straight, and turned by a quarter. */
export function sheetsOf(mesh: Mesh, flat: Flat, rotation: Quaternion): Sheet[] {
  if (flat.triangles.length === 0) return [];
  const u = straightOn(mesh, flat, rotation);
  const known = sheets.get(flat) ?? new Map<string, Sheet>();
  sheets.set(flat, known);
  return [u, cross(flat.normal, u)].map((way) => {
    const key = way.map((part) => part.toFixed(4)).join();
    const sheet = known.get(key) ?? new Sheet(mesh, flat, way);
    known.set(key, sheet);
    return sheet;
  });
}

/** Whether a face takes a mark with `clear` mm around it. */
export function isOn(mesh: Mesh, flat: Flat, mark: Lying, clear: number): boolean {
  const box = under(mark, clear, cornersIn(mesh, flat));
  return box.count() === box.width * box.height;
}

/** Whether two marks overlap. */
export function meets(mark: Lying, other: Lying): boolean {
  const aside = dot(minus(other.origin, mark.origin), mark.normal);
  if (dot(mark.normal, other.normal) < 0.99 || Math.abs(aside) > 0.1) return false;
  const [a, b, c, d] = cornersOf(other);
  return under(mark, 0, [a, b, c, a, c, d]).count() > 0;
}

/** The cells of a mark's box, and `clear` mm around it, that triangles cover. */
function under(mark: Lying, clear: number, triangles: Vector[]): Bitmap {
  const v = cross(mark.normal, mark.u);
  const corners = triangles.flatMap((corner) => {
    const away = minus(corner, mark.origin);
    return [dot(mark.u, away), dot(v, away)];
  });
  const [across, up] = [mark.w + 2 * clear, mark.h + 2 * clear];
  const box = new Bitmap(Math.ceil(across / CELL), Math.ceil(up / CELL));
  const scales = [box.width / across, box.height / up] as const;
  paint(box, Float64Array.from(corners), -clear, -clear, ...scales, cover);
  return box;
}

const least = (numbers: number[]) => numbers.reduce((a, b) => Math.min(a, b));
const most = (numbers: number[]) => numbers.reduce((a, b) => Math.max(a, b));
