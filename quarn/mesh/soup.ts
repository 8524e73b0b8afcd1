/** Triangles without an index: nine numbers each, the x, y and z of its three corners in mm. */
export type Soup = Float32Array;

type Box = { min: [number, number, number]; max: [number, number, number] };

/** A unit quaternion; all zero means not turned. */
export type Turn = { x: number; y: number; z: number; w: number };

/** Where a part's footprint begins on its plate, and its turn about the vertical. */
export type Spot = { x: number; y: number; yawDegrees: number };

/** Three rows of four. */
export type Matrix = readonly number[];

export const trianglesIn = (soup: Soup) => soup.length / 9;

export function boundsOf(soup: Soup): Box {
  if (soup.length === 0) return { min: [0, 0, 0], max: [0, 0, 0] };
  const min: Box["min"] = [Infinity, Infinity, Infinity];
  const max: Box["max"] = [-Infinity, -Infinity, -Infinity];
  for (let i = 0; i < soup.length; i++) {
    const value = soup[i] as number;
    const axis = i % 3;
    if (value < (min[axis] as number)) min[axis] = value;
    if (value > (max[axis] as number)) max[axis] = value;
  }
  return { min, max };
}

export function sizeOf(soup: Soup): { x: number; y: number; z: number } {
  const { min, max } = boundsOf(soup);
  return { x: max[0] - min[0], y: max[1] - min[1], z: max[2] - min[2] };
}

/** What the surface encloses, in mm³. */
export function volumeOf(soup: Soup): number {
  let six = 0;
  const n = new Float64Array(3);
  for (let i = 0; i < soup.length; i += 9) {
    // Twice the triangle's area times its distance from the origin: one corner along the normal.
    crossOf(soup, i, n);
    six +=
      (soup[i] as number) * (n[0] as number) +
      (soup[i + 1] as number) * (n[1] as number) +
      (soup[i + 2] as number) * (n[2] as number);
  }
  return Math.abs(six) / 6;
}

/** The surface itself, in mm². */
export function areaOf(soup: Soup): number {
  let area = 0;
  const n = new Float64Array(3);
  for (let i = 0; i < soup.length; i += 9) area += crossOf(soup, i, n) / 2;
  return area;
}

/** Puts (b − a) × (c − a) of the triangle at `at` into `out` and gives its length. */
export function crossOf(soup: Soup, at: number, out: Float64Array | Float32Array): number {
  const ax = soup[at] as number;
  const ay = soup[at + 1] as number;
  const az = soup[at + 2] as number;
  const ux = (soup[at + 3] as number) - ax;
  const uy = (soup[at + 4] as number) - ay;
  const uz = (soup[at + 5] as number) - az;
  const vx = (soup[at + 6] as number) - ax;
  const vy = (soup[at + 7] as number) - ay;
  const vz = (soup[at + 8] as number) - az;
  const x = uy * vz - uz * vy;
  const y = uz * vx - ux * vz;
  const z = ux * vy - uy * vx;
  out[0] = x;
  out[1] = y;
  out[2] = z;
  return Math.hypot(x, y, z);
}

export function joined(soups: readonly Soup[]): Soup {
  const all = new Float32Array(soups.reduce((sum, soup) => sum + soup.length, 0));
  let at = 0;
  for (const soup of soups) {
    all.set(soup, at);
    at += soup.length;
  }
  return all;
}

/** Each corner put through a matrix. */
export function transformed(soup: Soup, m: Matrix): Soup {
  const [a = 1, b = 0, c = 0, d = 0, e = 0, f = 1, g = 0, h = 0, i = 0, j = 0, k = 1, l = 0] = m;
  const out = new Float32Array(soup.length);
  for (let at = 0; at < soup.length; at += 3) {
    const x = soup[at] as number;
    const y = soup[at + 1] as number;
    const z = soup[at + 2] as number;
    out[at] = a * x + b * y + c * z + d;
    out[at + 1] = e * x + f * y + g * z + h;
    out[at + 2] = i * x + j * y + k * z + l;
  }
  return out;
}

export function moved(soup: Soup, x: number, y: number, z: number): Soup {
  return transformed(soup, [1, 0, 0, x, 0, 1, 0, y, 0, 0, 1, z]);
}

/** How a part comes to lie on its plate: turned, its lowest point at 0, its footprint at the spot. */
export function layingOf(soup: Soup, turn?: Turn, spot?: Spot): Matrix {
  const length = turn ? Math.hypot(turn.x, turn.y, turn.z, turn.w) : 0;
  const [x, y, z, w] =
    turn && length > 0
      ? [turn.x / length, turn.y / length, turn.z / length, turn.w / length]
      : [0, 0, 0, 1];
  const r = [
    [1 - 2 * (y * y + z * z), 2 * (x * y - z * w), 2 * (x * z + y * w)],
    [2 * (x * y + z * w), 1 - 2 * (x * x + z * z), 2 * (y * z - x * w)],
    [2 * (x * z - y * w), 2 * (y * z + x * w), 1 - 2 * (x * x + y * y)],
  ] as const;
  const yaw = ((spot?.yawDegrees ?? 0) * Math.PI) / 180;
  const cos = Math.cos(yaw);
  const sin = Math.sin(yaw);
  const [top, middle, bottom] = r;
  const rows = [
    top.map((value, i) => cos * value - sin * (middle[i] as number)),
    top.map((value, i) => sin * value + cos * (middle[i] as number)),
    [...bottom],
  ];
  const { min } = boundsOf(
    transformed(
      soup,
      rows.flatMap((row) => [...row, 0]),
    ),
  );
  const to = [(spot?.x ?? 0) - min[0], (spot?.y ?? 0) - min[1], -min[2]];
  return rows.flatMap((row, i) => [...row, to[i] as number]);
}

/** The part as it lies on its plate. */
export const laid = (soup: Soup, turn?: Turn, spot?: Spot): Soup =>
  transformed(soup, layingOf(soup, turn, spot));

/** Whether a point lies in a closed mesh: above it, more of its faces look up than down. */
export function isInside(soup: Soup, px: number, py: number, z: number): boolean {
  // Moved a little, so that it lies under no edge between two triangles.
  const [x, y] = [px + 0.00137, py + 0.00241];
  let up = 0;
  for (let at = 0; at < soup.length; at += 9) {
    const [ax = 0, ay = 0, az = 0, bx = 0, by = 0, bz = 0, cx = 0, cy = 0, cz = 0] = soup.subarray(
      at,
      at + 9,
    );
    const area = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay);
    const a = ((bx - x) * (cy - y) - (cx - x) * (by - y)) / area;
    const b = ((cx - x) * (ay - y) - (ax - x) * (cy - y)) / area;
    const c = 1 - a - b;
    if (Math.min(a, b, c) > 0 && a * az + b * bz + c * cz > z) up += Math.sign(area);
  }
  return up > 0;
}
