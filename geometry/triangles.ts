import {
  type BufferGeometry,
  DoubleSide,
  FrontSide,
  type Intersection,
  Matrix4,
  type Mesh,
  Ray,
  type Raycaster,
  Triangle,
  Vector3,
} from "three";
import { MeshBVH } from "three-mesh-bvh";

interface TriangleHit {
  distance: number;
  /** Its number in the file's order. */
  triangle: number;
}

const scratch = { triangle: new Triangle(), closest: new Vector3(), point: new Vector3() };

/** Finds triangles by where they are. Points and rays are in the mesh's own frame. */
export class Triangles {
  readonly #geometry: BufferGeometry;
  readonly #index: MeshBVH | undefined;

  constructor(geometry: BufferGeometry) {
    this.#geometry = geometry;
    // Indirect: corners stay in the order by which stored records name triangles. The box
    // that it finds is a trace too large.
    if (geometry.getAttribute("position").count > 0)
      this.#index = new MeshBVH(geometry, {
        indirect: true,
        setBoundingBox: false,
        verbose: false,
      });
  }

  /** The first triangle that the ray meets from its front. */
  nearest(ray: Ray): TriangleHit | undefined {
    const hit = this.#index?.raycastFirst(ray, FrontSide);
    return hit ? { distance: hit.distance, triangle: hit.faceIndex ?? 0 } : undefined;
  }

  /** All that the ray crosses, from either side, the nearest first. */
  through(ray: Ray): TriangleHit[] {
    const hits = this.#index?.raycast(ray, DoubleSide) ?? [];
    return hits
      .map(({ distance, faceIndex }) => ({ distance, triangle: faceIndex ?? 0 }))
      .sort((a, b) => a.distance - b.distance);
  }

  /** All that come within the radius of the point with any part of them, by number. */
  within(point: Vector3, radius: number): number[] {
    const found: number[] = [];
    const { triangle, closest } = scratch;
    const position = this.#geometry.getAttribute("position");
    this.#index?.shapecast({
      intersectsBounds: (box) => box.distanceToPoint(point) <= radius,
      intersectsRange: (from, count) => {
        for (let i = from; i < from + count; i++) {
          const number = this.#index?.resolveTriangleIndex(i) ?? 0;
          triangle.setFromAttributeAndIndices(position, 3 * number, 3 * number + 1, 3 * number + 2);
          triangle.closestPointToPoint(point, closest);
          if (closest.distanceTo(point) <= radius) found.push(number);
        }
        return false;
      },
    });
    return found.sort((a, b) => a - b);
  }
}

const local = { matrix: new Matrix4(), ray: new Ray() };

/** Has picks of the mesh go by its triangles' index. They find only what faces the person. */
export function pickable(mesh: Mesh, triangles: Triangles): void {
  mesh.raycast = ({ ray, near, far }: Raycaster, hits: Intersection[]) => {
    local.ray.copy(ray).applyMatrix4(local.matrix.copy(mesh.matrixWorld).invert());
    local.ray.direction.normalize();
    const hit = triangles.nearest(local.ray);
    if (!hit) return;
    const point = local.ray.at(hit.distance, scratch.point).applyMatrix4(mesh.matrixWorld);
    const distance = point.distanceTo(ray.origin);
    if (distance >= near && distance <= far)
      hits.push({ distance, point: point.clone(), faceIndex: hit.triangle, object: mesh });
  };
}
