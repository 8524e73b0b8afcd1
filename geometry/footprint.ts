import { type BufferGeometry, type Quaternion, Vector3 } from "three";
import { type Bounds, bounds, hullOf, type Outline } from "./outline";

/** What a part takes of its plate at one turn, in mm. */
export interface Footprint {
  /** The least x, y and z of the turned corners. */
  readonly min: Vector3;
  readonly height: number;
  /** Seen from above. */
  readonly outline: Outline;
  readonly box: Bounds;
}

const MOST = 256;

/** By mesh and turn; the scene asks for the same ones at every picture it draws. */
const turnings = new Map<string, Footprint>();

/** The footprint of a mesh, known by its hash, once it is turned. It is shared: nobody changes it. */
export function turning(sha256: string, geometry: BufferGeometry, turn: Quaternion): Footprint {
  const numbers = [turn.x, turn.y, turn.z, turn.w].map((number) => number.toFixed(6));
  const key = `${sha256}:${numbers.join()}`;
  const known = turnings.get(key);
  if (known) return known;
  const footprint = footprintOf(geometry, turn);
  if (turnings.size > MOST) turnings.clear();
  turnings.set(key, footprint);
  return footprint;
}

function footprintOf(geometry: BufferGeometry, turn: Quaternion): Footprint {
  const corners = geometry.getAttribute("position");
  if (corners.count === 0) {
    return { min: new Vector3(), height: 0, outline: [], box: { x0: 0, y0: 0, x1: 0, y1: 0 } };
  }
  const above = new Float64Array(2 * corners.count);
  const corner = new Vector3();
  let least = Number.POSITIVE_INFINITY;
  let greatest = Number.NEGATIVE_INFINITY;
  for (let i = 0; i < corners.count; i++) {
    corner.fromBufferAttribute(corners, i).applyQuaternion(turn);
    above[2 * i] = corner.x;
    above[2 * i + 1] = corner.y;
    least = Math.min(least, corner.z);
    greatest = Math.max(greatest, corner.z);
  }
  const outline = hullOf(above);
  const box = bounds(outline);
  return { min: new Vector3(box.x0, box.y0, least), height: greatest - least, outline, box };
}
