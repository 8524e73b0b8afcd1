import type { Quaternion } from "./records";
import { cross, dot, type Vector } from "./vectors";

/** Turns a point: three rows of three. */
export type Matrix = readonly [
  ...[number, number, number],
  ...[number, number, number],
  ...[number, number, number],
];

export const STRAIGHT: Quaternion = { X: 0, Y: 0, Z: 0, W: 1 };

export const radians = (degrees: number): number => (degrees * Math.PI) / 180;

/** By the rotation first, then by yaw about the vertical, counter-clockwise seen from above. */
export function matrixOf({ X, Y, Z, W }: Quaternion, yaw = 0): Matrix {
  const length = Math.hypot(X, Y, Z, W) || 1;
  const [x, y, z, w] = [X / length, Y / length, Z / length, W / length];
  const a = [1 - 2 * (y * y + z * z), 2 * (x * y - z * w), 2 * (x * z + y * w)] as const;
  const b = [2 * (x * y + z * w), 1 - 2 * (x * x + z * z), 2 * (y * z - x * w)] as const;
  const c = [2 * (x * z - y * w), 2 * (y * z + x * w), 1 - 2 * (x * x + y * y)] as const;
  const [sin, cos] = sineOf(yaw);
  return [
    ...[cos * a[0] - sin * b[0], cos * a[1] - sin * b[1], cos * a[2] - sin * b[2]],
    ...[sin * a[0] + cos * b[0], sin * a[1] + cos * b[1], sin * a[2] + cos * b[2]],
    ...c,
  ] as unknown as Matrix;
}

/** Sine and cosine, exact at quarter turns, so that what was straight stays straight. */
function sineOf(degrees: number): [number, number] {
  const quarters = degrees / 90;
  if (Number.isInteger(quarters)) {
    const [sin, cos] = [
      [0, 1],
      [1, 0],
      [0, -1],
      [-1, 0],
    ][((quarters % 4) + 4) % 4] as number[];
    return [sin as number, cos as number];
  }
  return [Math.sin(radians(degrees)), Math.cos(radians(degrees))];
}

/** The shortest turn that brings one direction to another. */
export function turnTo(from: Vector, to: Vector): Quaternion {
  const [x, y, z] = cross(from, to);
  const w = 1 + dot(from, to);
  // Straight back there is no shortest way: about x will do, or about y for what lies along x.
  if (w < 1e-9) return Math.abs(from[0]) < 0.9 ? about([1, 0, 0], from) : about([0, 1, 0], from);
  const size = Math.hypot(x, y, z, w);
  return { X: x / size, Y: y / size, Z: z / size, W: w / size };
}

/** Half a turn about what is upright to a direction, as near an axis as may be. */
function about(axis: Vector, way: Vector): Quaternion {
  const [x, y, z] = cross(way, cross(axis, way));
  const size = Math.hypot(x, y, z);
  return { X: x / size, Y: y / size, Z: z / size, W: 0 };
}

/** A turn about the vertical. */
export function yawTurn(degrees: number): Quaternion {
  const half = radians(degrees) / 2;
  return { X: 0, Y: 0, Z: Math.sin(half), W: Math.cos(half) };
}

/** One turn after another. */
export function after(b: Quaternion, a: Quaternion): Quaternion {
  return {
    X: a.W * b.X + a.X * b.W + a.Y * b.Z - a.Z * b.Y,
    Y: a.W * b.Y - a.X * b.Z + a.Y * b.W + a.Z * b.X,
    Z: a.W * b.Z + a.X * b.Y - a.Y * b.X + a.Z * b.W,
    W: a.W * b.W - a.X * b.X - a.Y * b.Y - a.Z * b.Z,
  };
}
