/** The corners of each side, counter-clockwise from outside; a corner's bits say at which end it is. */
const SIDES = ["0231", "4576", "0154", "2673", "0462", "1375"];

/** The corners of a box's twelve triangles, nine numbers each. */
export function boxCorners(x: number, y: number, z: number): Float32Array {
  const corner = (i: number) => [(i & 1) * x, ((i >> 1) & 1) * y, (i >> 2) * z];
  return new Float32Array(
    SIDES.flatMap((side) => {
      const [a = 0, b = 0, c = 0, d = 0] = [...side].map(Number);
      return [a, b, c, a, c, d].flatMap(corner);
    }),
  );
}
