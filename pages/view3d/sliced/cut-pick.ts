import { type BufferGeometry, type Intersection, type Mesh, type Raycaster, Vector3 } from "three";
import { Triangles } from "../../../geometry/triangles";

/** Has picks of a mesh that stands unmoved find what a cut at a height leaves of it, and its lid. */
export function pickUnder(mesh: Mesh, cut: () => number): void {
  let triangles: Triangles | undefined;
  mesh.raycast = ({ ray }: Raycaster, hits: Intersection[]) => {
    triangles ??= new Triangles(mesh.geometry);
    const height = cut();
    const { origin, direction } = ray;
    const first = triangles
      .through(ray)
      .find(({ distance }) => origin.z + distance * direction.z <= height);
    if (!first) return;
    // What is left from behind was come into through the lid.
    const inside = normalOf(mesh.geometry, first.triangle).dot(direction) > 0;
    const distance = inside ? (height - origin.z) / direction.z : first.distance;
    if (!(distance >= 0)) return;
    hits.push({ distance, point: ray.at(distance, origin.clone()), object: mesh });
  };
}

function normalOf(mesh: BufferGeometry, triangle: number): Vector3 {
  return new Vector3().fromBufferAttribute(mesh.getAttribute("normal"), 3 * triangle);
}
