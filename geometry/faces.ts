/** Each triangle's middle, unit normal and plane, from the corners, nine numbers a triangle. */
export function facesOf(at: Float32Array) {
  const triangles = at.length / 9;
  const middles = new Float32Array(3 * triangles);
  const normals = new Float32Array(3 * triangles);
  const planes = new Float32Array(triangles);
  for (let k = 0, i = 0, o = 0; k < triangles; k++, i += 9, o += 3) {
    const ax = at[i] as number;
    const ay = at[i + 1] as number;
    const az = at[i + 2] as number;
    const bx = at[i + 3] as number;
    const by = at[i + 4] as number;
    const bz = at[i + 5] as number;
    const cx = at[i + 6] as number;
    const cy = at[i + 7] as number;
    const cz = at[i + 8] as number;
    // The cross product of the sides from a to b and from a to c. It points to where the corners
    // are seen counter-clockwise, so swapping two corners flips it.
    const x = (by - ay) * (cz - az) - (bz - az) * (cy - ay);
    const y = (bz - az) * (cx - ax) - (bx - ax) * (cz - az);
    const z = (bx - ax) * (cy - ay) - (by - ay) * (cx - ax);
    // A triangle without area has length 0; dividing by 1 instead leaves it a zero normal and
    // plane 0, not NaN.
    const length = Math.sqrt(x * x + y * y + z * z) || 1;
    normals[o] = x / length;
    normals[o + 1] = y / length;
    normals[o + 2] = z / length;
    middles[o] = (ax + bx + cx) / 3;
    middles[o + 1] = (ay + by + cy) / 3;
    middles[o + 2] = (az + bz + cz) / 3;
    // How far the plane lies from the origin along the unit normal: a flat top at z = 5 gives 5.
    planes[k] = (x * ax + y * ay + z * az) / length;
  }
  return { middles, normals, planes };
}
