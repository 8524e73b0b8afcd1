import { cross, dot, minus, type Vector } from "./vectors";

/** A side of a convex hull, its corners counter-clockwise seen from outside. */
interface Side {
  corners: readonly [Vector, Vector, Vector];
  normal: Vector;
  /** How far its plane lies along the normal. */
  plane: number;
  area: number;
  /** Nothing lies beyond it. */
  final: boolean;
}

/** What a part can lie on. */
interface Flat {
  /** Outward. */
  normal: Vector;
  area: number;
}

/** In mm: so little beyond a plane is nothing. */
const BEYOND = 0.005;
/** In mm: corners are moved by less than this, as four in one plane lead the hull astray. */
const ASIDE = 0.001;
/** Of the hull's surface: what is smaller is part of something round. */
const SMALLEST = 0.001;
/** The most corners that are looked for. */
const MOST = 400;
/** Normals this near, as a cosine, are of one flat area: 0.8 degrees. */
const SAME_WAY = 0.9999;

/** The flat areas of the convex hull around points, three numbers each, the largest first. */
export function flatsAround(points: Float32Array): Flat[] {
  let sides = firstSides(points);
  for (let added = 0; added < MOST; added++) {
    const surface = sides.reduce((sum, { area }) => sum + area, 0);
    const open = sides.filter(({ area, final }) => !final && area > SMALLEST * surface);
    const [side] = open.sort((a, b) => b.area - a.area);
    if (!side) break;
    const furthest = furthestAlong(points, side.normal);
    if (dot(furthest, side.normal) - side.plane > BEYOND) sides = grown(sides, furthest);
    else side.final = true;
  }
  const flats: Flat[] = [];
  for (const { normal, area, final } of sides.sort((a, b) => b.area - a.area)) {
    const known = flats.find((flat) => dot(flat.normal, normal) > SAME_WAY);
    if (known) known.area += area;
    else if (final) flats.push({ normal, area });
  }
  return flats.sort((a, b) => b.area - a.area);
}

/** A pyramid of four points as far apart as they can be had at once. */
function firstSides(points: Float32Array): Side[] {
  const a = extreme(points, (x) => -x);
  const b = extreme(points, (...at) => length(minus(at, a)));
  const c = extreme(points, (...at) => length(cross(minus(b, a), minus(at, a))));
  const up = cross(minus(b, a), minus(c, a));
  const d = extreme(points, (...at) => Math.abs(dot(up, minus(at, a))));
  const [first, second] = dot(up, minus(d, a)) > 0 ? [b, a] : [a, b];
  return [
    sideOf(first, second, c),
    sideOf(second, first, d),
    sideOf(first, c, d),
    sideOf(c, second, d),
  ];
}

/** The hull with a point outside it taken in: the sides seen from there give way. */
function grown(sides: Side[], point: Vector): Side[] {
  const seen = new Set(sides.filter(({ normal, plane }) => dot(point, normal) > plane));
  const edges = new Map<Vector, Vector[]>();
  for (const { corners } of seen) {
    corners.forEach((from, i) => {
      const to = corners[(i + 1) % 3] as Vector;
      edges.set(from, [...(edges.get(from) ?? []), to]);
    });
  }
  const kept = sides.filter((side) => !seen.has(side));
  for (const [from, ends] of edges) {
    for (const to of ends) {
      // Between two sides that go, the edge comes the other way as well.
      if (!edges.get(to)?.includes(from)) kept.push(sideOf(from, to, point));
    }
  }
  return kept;
}

function sideOf(a: Vector, b: Vector, c: Vector): Side {
  const [x, y, z] = cross(minus(b, a), minus(c, a));
  const size = Math.hypot(x, y, z) || 1;
  const normal = [x / size, y / size, z / size] as const;
  return { corners: [a, b, c], normal, plane: dot(normal, a), area: size / 2, final: false };
}

const length = (vector: Vector) => Math.hypot(...vector);

function furthestAlong(points: Float32Array, [x, y, z]: Vector): Vector {
  let found = 0;
  let most = Number.NEGATIVE_INFINITY;
  for (let i = 0; i < points.length; i += 3) {
    const far =
      x * (points[i] as number) + y * (points[i + 1] as number) + z * (points[i + 2] as number);
    if (far <= most) continue;
    most = far;
    found = i;
  }
  return pointAt(points, found);
}

/** The point for which a value is greatest. */
function extreme(points: Float32Array, value: (x: number, y: number, z: number) => number): Vector {
  let found = 0;
  let most = Number.NEGATIVE_INFINITY;
  for (let i = 0; i < points.length; i += 3) {
    const far = value(points[i] as number, points[i + 1] as number, points[i + 2] as number);
    if (far <= most) continue;
    most = far;
    found = i;
  }
  return pointAt(points, found);
}

/** The point that begins at place `i`, a little aside. */
function pointAt(points: Float32Array, i: number): Vector {
  const at = (i: number) => (points[i] as number) + ASIDE * Math.sin(12.9898 * i);
  return [at(i), at(i + 1), at(i + 2)];
}
