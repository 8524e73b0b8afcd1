import type { Mesh } from "../mesh";
import type { Vector } from "../vectors";

/** A flat face of a part: all its triangles in one plane, whether or not they touch. */
export interface Flat {
  normal: Vector;
  /** How far the plane lies along the normal. */
  plane: number;
  triangles: number[];
  /** In mm². */
  area: number;
}

/** Normals of one face differ by at most this cosine, and planes by this many mm. */
const SAME_WAY = 0.9995;
const SAME_PLANE = 0.02;

/** The most faces that are looked at. */
const MOST = 40;
/** In mm²: a smaller one has no room for a mark. */
const SMALLEST = 20;

const found = new WeakMap<Mesh, Flat[]>();

/** The flat faces of a part that may have room for a mark, the largest first. */
export function flatsOf(mesh: Mesh): Flat[] {
  const known = found.get(mesh);
  if (known) return known;
  const flats: Flat[] = [];
  for (const { normal, plane } of planesOf(mesh)) {
    const told = flats.some(
      (flat) => way(flat.normal, normal) >= SAME_WAY && Math.abs(flat.plane - plane) <= SAME_PLANE,
    );
    if (!told) flats.push(flatAt(mesh, normal, plane));
  }
  flats.sort((a, b) => b.area - a.area);
  found.set(mesh, flats);
  return flats;
}

/** The face that lies in a plane. */
export function flatAt({ facets, solid }: Mesh, normal: Vector, plane: number): Flat {
  const { normals, planes } = facets;
  const [x, y, z] = normal;
  const triangles: number[] = [];
  let area = 0;
  for (let t = 0, i = 0; t < planes.length; t++, i += 3) {
    if (Math.abs((planes[t] as number) - plane) > SAME_PLANE) continue;
    const way =
      x * (normals[i] as number) + y * (normals[i + 1] as number) + z * (normals[i + 2] as number);
    if (way < SAME_WAY) continue;
    triangles.push(t);
    area += solid.areas[t] as number;
  }
  return { normal, plane, triangles, area };
}

const way = (a: Vector, b: Vector) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];

/** The planes in which most of the surface lies, each as its largest triangle has it. */
function planesOf({ facets, solid }: Mesh): { normal: Vector; plane: number }[] {
  const { normals, planes } = facets;
  const areas = new Map<number, { largest: number; area: number }>();
  for (let t = 0, i = 0; t < planes.length; t++, i += 3) {
    const area = solid.areas[t] as number;
    // A whole number for normal and plane, told roughly: what it parts is joined again later.
    const key =
      Math.round((planes[t] as number) * 10) * 1e6 +
      Math.round(49 * (normals[i] as number) + 50) * 1e4 +
      Math.round(49 * (normals[i + 1] as number) + 50) * 100 +
      Math.round(49 * (normals[i + 2] as number) + 50);
    const known = areas.get(key);
    if (!known) {
      areas.set(key, { largest: t, area });
      continue;
    }
    known.area += area;
    if (area > (solid.areas[known.largest] as number)) known.largest = t;
  }
  return [...areas.values()]
    .filter(({ area }) => area >= SMALLEST)
    .sort((a, b) => b.area - a.area)
    .slice(0, MOST)
    .map(({ largest }) => {
      const [x = 0, y = 0, z = 0] = normals.subarray(3 * largest, 3 * largest + 3);
      return { normal: [x, y, z], plane: planes[largest] as number };
    });
}

/** The corners of a face's triangles as they lie along two directions, in turn. */
export function cornersOn(
  { corners }: Mesh,
  { triangles }: Flat,
  u: Vector,
  v: Vector,
): Float64Array {
  const laid = new Float64Array(6 * triangles.length);
  let to = 0;
  for (const triangle of triangles) {
    for (let at = 9 * triangle; at < 9 * triangle + 9; at += 3) {
      const x = corners[at] as number;
      const y = corners[at + 1] as number;
      const z = corners[at + 2] as number;
      laid[to++] = u[0] * x + u[1] * y + u[2] * z;
      laid[to++] = v[0] * x + v[1] * y + v[2] * z;
    }
  }
  return laid;
}
