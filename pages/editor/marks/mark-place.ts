import type { MarkPlace } from "../../../protocol";
import type { Point } from "../engine-calls/marks";

// A mark's box lies on a flat face of its part, in the part's own frame: its lower left corner is the
// place's origin, its width runs along u and its height along v.

/** A point of the face: millimetres along u and along v. */
export interface FaceSpot {
  a: number;
  b: number;
}

export interface Box {
  w: number;
  h: number;
}

const dot = (p: Point, q: Point) => p.x * q.x + p.y * q.y + p.z * q.z;

export const originOf = ({ x, y, z }: MarkPlace): Point => ({ x, y, z });
export const uOf = ({ uX, uY, uZ }: MarkPlace): Point => ({ x: uX, y: uY, z: uZ });
/** The face's normal, outwards. */
export const nOf = ({ normalX, normalY, normalZ }: MarkPlace): Point => ({
  x: normalX,
  y: normalY,
  z: normalZ,
});

export function vOf(place: MarkPlace): Point {
  const [n, u] = [nOf(place), uOf(place)];
  return { x: n.y * u.z - n.z * u.y, y: n.z * u.x - n.x * u.z, z: n.x * u.y - n.y * u.x };
}

export function spotOf(place: MarkPlace, from: Point, point: Point): FaceSpot {
  const way = { x: point.x - from.x, y: point.y - from.y, z: point.z - from.z };
  return { a: dot(way, uOf(place)), b: dot(way, vOf(place)) };
}

export function moved(place: MarkPlace, a: number, b: number): MarkPlace {
  const [u, v] = [uOf(place), vOf(place)];
  return {
    ...place,
    x: place.x + a * u.x + b * v.x,
    y: place.y + a * u.y + b * v.y,
    z: place.z + a * u.z + b * v.z,
  };
}

export const sized = (place: MarkPlace, capHeight: number): MarkPlace => ({ ...place, capHeight });

/** A box made for one cap height, at another. */
export function boxAt({ w, h }: Box, from: number, cap: number): Box {
  return { w: (w * cap) / from, h: (h * cap) / from };
}
