import { BufferAttribute, BufferGeometry, DoubleSide, Mesh, MeshBasicMaterial } from "three";
import { type Areas, areasOf } from "../../../geometry/areas";
import { overhangs, type Turn } from "../../../geometry/overhangs";
import type { PartMesh } from "../../../geometry/part-mesh";

export const OVERHANG = 0xff9500;

export type Mark = Mesh<BufferGeometry, MeshBasicMaterial>;

/** A tinted copy of some of a part's triangles, `lift` mm off them, to be hung under the part's mesh. */
export function overlay(
  part: PartMesh,
  triangles: readonly number[],
  color: number,
  opacity: number,
  lift = 0.04,
  order = 2,
): Mark | undefined {
  if (triangles.length === 0) return undefined;
  const corners = part.geometry.getAttribute("position").array;
  const lifted = new Float32Array(triangles.length * 9);
  let to = 0;
  for (const triangle of triangles) {
    for (let i = 0; i < 9; i++) {
      const normal = part.normals[3 * triangle + (i % 3)] as number;
      lifted[to++] = (corners[9 * triangle + i] as number) + lift * normal;
    }
  }
  const geometry = new BufferGeometry().setAttribute("position", new BufferAttribute(lifted, 3));
  const material = new MeshBasicMaterial({
    color,
    opacity,
    transparent: true,
    side: DoubleSide,
    // Wins over the part's own faces beneath it.
    polygonOffset: true,
    polygonOffsetFactor: -2,
    polygonOffsetUnits: -2,
  });
  const mark = new Mesh(geometry, material);
  mark.renderOrder = order;
  return mark;
}

/** A part's overhangs in orange, and the areas that they form. */
export function overhangMarks(
  part: PartMesh,
  turn: Turn,
  lowest: number,
  threshold: number,
): { mesh: Mark | undefined; areas: Areas } {
  const found = overhangs(part, turn, lowest, threshold);
  return { mesh: overlay(part, found, OVERHANG, 0.85), areas: areasOf(part, found) };
}

/** Takes a mark off what it hangs on and frees it. */
export function drop(mark: Mark | undefined): void {
  mark?.removeFromParent();
  mark?.geometry.dispose();
  mark?.material.dispose();
}
