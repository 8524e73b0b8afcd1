import type { Quaternion } from "./records";
import type { Shape } from "./shape";
import { matrixOf } from "./turn";
import { dot, type Vector } from "./vectors";

/** In mm: what lies this near the plate touches it. */
export const NEAR = 0.05;
/** Of a part's surface: with less of it on the plate, the part stands on mere corners or an edge. */
export const LEAST_HOLD = 0.001;

/** The triangles that lie on the plate, when that is `lowest` mm up against the way down. */
export function touching({ facets }: Shape, [x, y, z]: Vector, lowest: number): number[] {
  const { normals, middles, triangles } = facets;
  const along = (of: Float32Array, i: number) =>
    x * (of[i] as number) + y * (of[i + 1] as number) + z * (of[i + 2] as number);
  const found: number[] = [];
  for (let t = 0, i = 0; t < triangles; t++, i += 3) {
    if (along(normals, i) > 0.999 && -along(middles, i) < lowest + NEAR) found.push(t);
  }
  return found;
}

/** By how much a part holds on to the plate, in mm²; a bottom that its surface lacks is printed as well. */
export function heldArea(mesh: Shape, down: Vector, lowest: number): number {
  const { areas, lacking } = mesh.solid;
  return touching(mesh, down, lowest).reduce(
    (sum, at) => sum + (areas[at] as number),
    Math.max(0, dot(lacking, down)),
  );
}

/** Whether a part that lies so touches the plate with no area to speak of. */
export function standsBare(mesh: Shape, rotation: Quaternion): boolean {
  const [, , , , , , x, y, z] = matrixOf(rotation);
  const { points } = mesh;
  let lowest = Number.POSITIVE_INFINITY;
  for (let i = 0; i < points.length; i += 3) {
    const height =
      x * (points[i] as number) + y * (points[i + 1] as number) + z * (points[i + 2] as number);
    if (height < lowest) lowest = height;
  }
  return heldArea(mesh, [-x, -y, -z], lowest) < LEAST_HOLD * mesh.solid.surface;
}
