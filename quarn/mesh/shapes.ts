import {
  type BufferGeometry,
  CylinderGeometry,
  ExtrudeGeometry,
  LatheGeometry,
  Path,
  Shape,
  Vector2,
} from "three";
import { boundsOf, joined, moved, type Soup, transformed } from "./soup";

type Point = readonly [number, number];

function soupOf(geometry: BufferGeometry): Soup {
  const plain = geometry.index ? geometry.toNonIndexed() : geometry;
  const soup = new Float32Array(plain.getAttribute("position").array);
  geometry.dispose();
  return soup;
}

export const polygon = (points: readonly Point[]) =>
  new Shape(points.map(([x, y]) => new Vector2(x, y)));

export function disc(x: number, y: number, radius: number): Shape {
  const shape = new Shape();
  shape.absarc(x, y, radius, 0, Math.PI * 2, false);
  return shape;
}

export function rounded(x: number, y: number, width: number, depth: number, r: number): Shape {
  const shape = new Shape();
  const quarter = Math.PI / 2;
  shape.absarc(x + width - r, y + r, r, -quarter, 0, false);
  shape.absarc(x + width - r, y + depth - r, r, 0, quarter, false);
  shape.absarc(x + r, y + depth - r, r, quarter, 2 * quarter, false);
  shape.absarc(x + r, y + r, r, 2 * quarter, 3 * quarter, false);
  shape.closePath();
  return shape;
}

export function pierced(shape: Shape, ...holes: Shape[]): Shape {
  shape.holes.push(...holes.map((hole) => new Path(hole.getPoints(24))));
  return shape;
}

/** The shape drawn up from the plate, its edges broken by `chamfer` mm. */
export function raised(shape: Shape, height: number, chamfer = 0): Soup {
  const soup = soupOf(
    new ExtrudeGeometry(shape, {
      depth: height - 2 * chamfer,
      curveSegments: 24,
      bevelEnabled: chamfer > 0,
      bevelSegments: 1,
      bevelThickness: chamfer,
      bevelSize: chamfer,
      bevelOffset: -chamfer,
    }),
  );
  return moved(soup, 0, 0, chamfer);
}

/** A profile of [radius, height] points, from the axis below to the axis above, turned round. */
export function spun(profile: readonly Point[], sides = 72): Soup {
  const points = profile.map(([r, z]) => new Vector2(Math.max(r, 0), z));
  const soup = upright(soupOf(new LatheGeometry(points, sides)));
  return soup.length === 0 ? soup : withoutSlivers(soup);
}

export function rod(radius: number, length: number, sides = 40): Soup {
  return moved(
    upright(soupOf(new CylinderGeometry(radius, radius, length, sides))),
    0,
    0,
    length / 2,
  );
}

/** What lay in the plane of the plate stands up, its y now its height. */
export const upright = (soup: Soup) => transformed(soup, [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0]);

/** Where a profile touches its axis, half the triangles have no size. */
function withoutSlivers(soup: Soup): Soup {
  const kept: Soup[] = [];
  for (let at = 0; at < soup.length; at += 9) {
    const corners = [0, 3, 6].map((c) =>
      [0, 1, 2].map((i) => Math.round((soup[at + c + i] as number) * 1e4)).join(),
    );
    if (new Set(corners).size === 3) kept.push(soup.subarray(at, at + 9));
  }
  return joined(kept);
}

/** Each corner moved by a rule of one's own. */
export function bent(soup: Soup, rule: (x: number, y: number, z: number) => Point): Soup {
  const out = new Float32Array(soup);
  for (let at = 0; at < soup.length; at += 3) {
    const [x, y] = rule(soup[at] as number, soup[at + 1] as number, soup[at + 2] as number);
    out[at] = x;
    out[at + 1] = y;
  }
  return out;
}

/** The pieces as one part that stands on the plate with its corner at the origin. */
export function part(...pieces: Soup[]): Soup {
  const soup = joined(pieces);
  const { min } = boundsOf(soup);
  return moved(soup, -min[0], -min[1], -min[2]);
}
