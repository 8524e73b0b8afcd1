/**
 * Arithmetic on triples that leaves its arguments as they were and hands back new values.
 */
export type Vector = readonly [x: number, y: number, z: number];

export const dot = (a: Vector, b: Vector): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];

export const minus = (a: Vector, b: Vector): Vector => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];

export const cross = (a: Vector, b: Vector): Vector => [
  a[1] * b[2] - a[2] * b[1],
  a[2] * b[0] - a[0] * b[2],
  a[0] * b[1] - a[1] * b[0],
];

export const times = (a: Vector, by: number): Vector => [a[0] * by, a[1] * by, a[2] * by];

export const sum = (...vectors: Vector[]): Vector => [
  vectors.reduce((sum, [x]) => sum + x, 0),
  vectors.reduce((sum, [, y]) => sum + y, 0),
  vectors.reduce((sum, [, , z]) => sum + z, 0),
];

/**
 * A vector of length 0 comes back as zeros, since it is divided by 1 instead; otherwise it would
 * be NaN.
 */
export const unit = (a: Vector): Vector => times(a, 1 / (Math.hypot(...a) || 1));
