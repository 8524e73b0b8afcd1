export type Point = [x: number, y: number];

/** A convex polygon, counter-clockwise. */
export type Outline = Point[];

export interface Bounds {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export function bounds(points: readonly Point[]): Bounds {
  const box = {
    x0: Number.POSITIVE_INFINITY,
    y0: Number.POSITIVE_INFINITY,
    x1: Number.NEGATIVE_INFINITY,
    y1: Number.NEGATIVE_INFINITY,
  };
  for (const [x, y] of points) {
    box.x0 = Math.min(box.x0, x);
    box.y0 = Math.min(box.y0, y);
    box.x1 = Math.max(box.x1, x);
    box.y1 = Math.max(box.y1, y);
  }
  return box;
}

/** Points turned counter-clockwise about the origin. */
export function turned(points: readonly Point[], degrees: number): Point[] {
  const angle = (degrees * Math.PI) / 180;
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  return points.map(([x, y]) => [x * cos - y * sin, x * sin + y * cos]);
}

/** The convex outline of points, from the one furthest left; fewer than three come back sorted. */
export function hull(points: readonly Point[]): Outline {
  const sorted = [...points].sort(([ax, ay], [bx, by]) => ax - bx || ay - by);
  const distinct = sorted.filter(
    ([x, y], i) => x !== sorted[i - 1]?.[0] || y !== sorted[i - 1]?.[1],
  );
  if (distinct.length < 3) return distinct;
  return [...chain(distinct), ...chain(distinct.reverse())];
}

/** One side of an outline, without its last point, with which the other side begins. */
function chain(points: readonly Point[]): Point[] {
  const side: Point[] = [];
  for (const point of points) {
    while (side.length > 1 && cross(side.at(-2) as Point, side.at(-1) as Point, point) <= 0) {
      side.pop();
    }
    side.push(point);
  }
  return side.slice(0, -1);
}

/** Above 0 where the way from o over a to b bends to the left. */
function cross(o: Point, a: Point, b: Point): number {
  return (a[0] - o[0]) * (b[1] - o[1]) - (a[1] - o[1]) * (b[0] - o[0]);
}

/** The same as `hull` for the many corners of a mesh: x and y of each in turn. */
export function hullOf(corners: Float32Array | Float64Array): Outline {
  if (corners.length === 0) return [];
  const rim = furthest(corners);
  const edges = edgesOf(rim);
  const outside = [...rim];
  for (let i = 0; i < corners.length; i += 2) {
    const x = corners[i] as number;
    const y = corners[i + 1] as number;
    if (!isInside(edges, x, y)) outside.push([x, y]);
  }
  return hull(outside);
}

/** The furthest corners in eight directions: what lies in the polygon between them is not on the outline. */
function furthest(corners: Float32Array | Float64Array): Point[] {
  return [0, 45, 90, 135, 180, 225, 270, 315].map((degrees): Point => {
    const [[x, y]] = turned([[1, 0]], degrees) as [Point];
    let most = Number.NEGATIVE_INFINITY;
    let at = 0;
    for (let i = 0; i < corners.length; i += 2) {
      const far = x * (corners[i] as number) + y * (corners[i + 1] as number);
      if (far <= most) continue;
      most = far;
      at = i;
    }
    return [corners[at] as number, corners[at + 1] as number];
  });
}

/** For each edge a, b and c, with a * x + b * y = c on it, and more to its left. */
function edgesOf(rim: readonly Point[]): number[] {
  return rim.flatMap(([x, y], i) => {
    const [nextX, nextY] = rim[(i + 1) % rim.length] as Point;
    const a = y - nextY;
    const b = nextX - x;
    return a || b ? [a, b, a * x + b * y] : [];
  });
}

/** What lies on an edge counts as inside: it is no corner of the outline, of which there may be thousands. */
function isInside(edges: readonly number[], x: number, y: number): boolean {
  for (let i = 0; i < edges.length; i += 3) {
    if ((edges[i] as number) * x + (edges[i + 1] as number) * y < (edges[i + 2] as number))
      return false;
  }
  return true;
}

/** The turn, within 45 degrees either way, at which the outline's box is smallest. */
export function squareYaw(outline: Outline): number {
  if (outline.length < 3) return 0;
  const area = (degrees: number) => {
    const { x0, y0, x1, y1 } = bounds(turned(outline, degrees));
    return (x1 - x0) * (y1 - y0);
  };
  let best = 0;
  let least = area(0);
  // The smallest box has a side along one of the edges.
  outline.forEach(([x, y], i) => {
    const [nextX, nextY] = outline[(i + 1) % outline.length] as Point;
    let yaw = ((-Math.atan2(nextY - y, nextX - x) * 180) / Math.PI) % 90;
    if (yaw > 45) yaw -= 90;
    if (yaw < -45) yaw += 90;
    const size = area(yaw);
    // Of boxes as good as equal, the smaller turn wins.
    const smaller = size < least * (1 - 1e-6);
    if (!smaller && !(size <= least * (1 + 1e-6) && Math.abs(yaw) < Math.abs(best))) return;
    best = yaw;
    least = size;
  });
  return best;
}
