import type { PartMesh } from "./part-mesh";

/** The slicer's usual support threshold angle, in degrees from the horizontal. */
export const THRESHOLD = 30;
/** Degrees: the slicer still holds up what is this much steeper than its threshold. */
const SLICER_MARGIN = 1;
/** Degrees taken off again, so that a face at exactly that angle is not held up. */
const TOLERANCE = 0.005;
/** In mm. A triangle whose middle is no higher than this above the plate rests on it. */
const LIFT = 0.3;
/** Degrees. What slopes down less than this cannot be painted to have support. */
const DOWN = 1;

/** In mm: how far 32-bit coordinates of a part as large as a plate may be off. */
const GRAIN = 1e-4;

/** How a part is turned, as a unit quaternion. */
export interface Turn {
  x: number;
  y: number;
  z: number;
  w: number;
}

export type Facets = Pick<PartMesh, "triangles" | "normals" | "middles">;

const radians = (degrees: number) => (degrees * Math.PI) / 180;

/** The triangles that the slicer prints into the air without a support; `lowest` is the plate's height. */
export function overhangs(
  part: Facets,
  turn: Turn,
  lowest: number,
  threshold = THRESHOLD,
): number[] {
  const limit = Math.cos(radians(threshold + SLICER_MARGIN - TOLERANCE));
  return hanging(part, turn, lowest, limit);
}

/** The triangles that face down at all, which is where supports can be painted. */
export function facingDown(part: Facets, turn: Turn, lowest: number): number[] {
  return hanging(part, turn, lowest, Math.sin(radians(DOWN)));
}

/** The triangles off the plate whose turned normals point down by more than `limit`. */
function hanging(part: Facets, turn: Turn, lowest: number, limit: number): number[] {
  const { triangles, normals, middles } = part;
  const upright = uprightOf(turn);
  const found: number[] = [];
  for (let t = 0, i = 0; t < triangles; t++, i += 3) {
    if (-heightOf(normals, i, upright) <= limit) continue;
    if (isOffPlate(heightOf(middles, i, upright) - lowest)) found.push(t);
  }
  return found;
}

export const isOffPlate = (height: number): boolean => height > LIFT + GRAIN;

/** How much of a point's x, y and z goes into its height once it is turned. */
type Upright = readonly [x: number, y: number, z: number];

export function uprightOf({ x, y, z, w }: Turn): Upright {
  return [2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)];
}

/** The height, once turned, of the point that begins at place `i`. */
export function heightOf(points: Float32Array, i: number, [x, y, z]: Upright): number {
  return x * (points[i] as number) + y * (points[i + 1] as number) + z * (points[i + 2] as number);
}
