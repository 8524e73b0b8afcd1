import { times, type Vector } from "./vectors";

/** What a part weighs on. */
export interface Solid {
  /** Of each triangle, and of all, in mm². */
  areas: Float32Array;
  surface: number;
  /** What it encloses, in mm³. */
  volume: number;
  /** What the surface lacks to be closed, as the area and direction that would close it. */
  lacking: Vector;
  /** Its centre of mass. */
  middle: Vector;
}

/** From a mesh's corners, nine numbers a triangle. */
export function solidOf(corners: Float32Array): Solid {
  const areas = new Float32Array(corners.length / 9);
  // Measured from the first corner, so that what lies far from the origin keeps its digits.
  const [ox = 0, oy = 0, oz = 0] = corners;
  let surface = 0;
  let sixfold = 0;
  const twice = [0, 0, 0] as [number, number, number];
  const weighed = [0, 0, 0];
  const spread = [0, 0, 0];
  for (let t = 0, i = 0; t < areas.length; t++, i += 9) {
    const ax = (corners[i] as number) - ox;
    const ay = (corners[i + 1] as number) - oy;
    const az = (corners[i + 2] as number) - oz;
    const bx = (corners[i + 3] as number) - ox;
    const by = (corners[i + 4] as number) - oy;
    const bz = (corners[i + 5] as number) - oz;
    const cx = (corners[i + 6] as number) - ox;
    const cy = (corners[i + 7] as number) - oy;
    const cz = (corners[i + 8] as number) - oz;
    const nx = (by - ay) * (cz - az) - (bz - az) * (cy - ay);
    const ny = (bz - az) * (cx - ax) - (bx - ax) * (cz - az);
    const nz = (bx - ax) * (cy - ay) - (by - ay) * (cx - ax);
    const area = Math.sqrt(nx * nx + ny * ny + nz * nz) / 2;
    areas[t] = area;
    surface += area;
    twice[0] -= nx;
    twice[1] -= ny;
    twice[2] -= nz;
    // Six times the pyramid from that first corner; its middle is a quarter of all four corners.
    const six = nx * ax + ny * ay + nz * az;
    sixfold += six;
    const sum = [ax + bx + cx, ay + by + cy, az + bz + cz] as const;
    for (let axis = 0; axis < 3; axis++) {
      weighed[axis] = (weighed[axis] as number) + (six * (sum[axis] as number)) / 4;
      spread[axis] = (spread[axis] as number) + (area * (sum[axis] as number)) / 3;
    }
  }
  // A mesh that encloses nothing weighs as its surface does.
  const hollow = Math.abs(sixfold) < 1e-3 * surface;
  const [x = 0, y = 0, z = 0] = hollow
    ? spread.map((sum) => sum / (surface || 1))
    : weighed.map((sum) => sum / sixfold);
  return {
    areas,
    surface,
    volume: Math.abs(sixfold) / 6,
    lacking: times(twice, 1 / 2),
    middle: [ox + x, oy + y, oz + z],
  };
}
