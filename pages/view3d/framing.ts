import { type Box3, MathUtils, type PerspectiveCamera, Vector3 } from "three";
import { UP } from "../../geometry/turns";

type Edge = "left" | "right" | "top" | "bottom";

/** How far the part of a view that nothing covers stands in from its edges, in px. */
export type Insets = Record<Edge, number>;
/** Where something lies over a view, from its top left corner, in px. */
type Overlay = Record<Edge, number>;

/** From what is shown towards the camera: from the front, a little from the left and above. */
export const VIEW = new Vector3(-0.5, -1, 0.9).normalize();
export const NONE: Insets = { top: 0, right: 0, bottom: 0, left: 0 };

const MARGIN = 1.04;
/** Room between what covers a view and what it shows. */
const GAP = 8;
/** The least share of the width and of the height that counts as clear. */
const LEAST = 0.45;
/** The proportion of the rectangle by which a clear part is judged. */
const WIDE = 1.4;

const EDGES: Edge[] = ["left", "right", "top", "bottom"];

/** The largest part of a view that the rectangles over it leave clear. */
export function clearOf(width: number, height: number, overlays: readonly Overlay[]): Insets {
  const needs = overlays
    .filter(
      ({ left, top, right, bottom }) =>
        right > Math.max(left, 0) && bottom > Math.max(top, 0) && left < width && top < height,
    )
    .map(({ left, top, right, bottom }) => ({
      left: right + GAP,
      right: width - left + GAP,
      top: bottom + GAP,
      bottom: height - top + GAP,
    }));
  const insetsOf = (edges: Edge[]) => {
    const insets = { ...NONE };
    edges.forEach((edge, i) => {
      insets[edge] = Math.max(insets[edge], needs[i]?.[edge] ?? 0);
    });
    return insets;
  };
  const better = (a: Edge[], b: Edge[]) => {
    const [one, other] = [a, b].map((edges) => {
      const { top, right, bottom, left } = insetsOf(edges);
      const [w, h] = [Math.max(0, width - left - right), Math.max(0, height - top - bottom)];
      return { fits: Math.min(w / WIDE, h), area: w * h };
    }) as [{ fits: number; area: number }, { fits: number; area: number }];
    const more = one.fits - other.fits;
    return Math.abs(more) > 1e-9 ? more > 0 : one.area > other.area + 1e-9;
  };

  // Each is pushed to the edge where that costs the least; then moved as long as that gains room.
  let edges = needs.map((need) => {
    const cost = (edge: Edge) =>
      need[edge] * (edge === "left" || edge === "right" ? height : width);
    return EDGES.reduce((best, edge) => (cost(edge) < cost(best) ? edge : best));
  });
  for (let pass = 0, changed = true; pass < 8 && changed; pass++) {
    changed = false;
    for (const i of needs.keys()) {
      for (const edge of EDGES) {
        const moved = edges.with(i, edge);
        if (edge === edges[i] || !better(moved, edges)) continue;
        edges = moved;
        changed = true;
      }
    }
  }
  const { top, right, bottom, left } = insetsOf(edges);
  const across = Math.min(1, (width * (1 - LEAST)) / (left + right || 1));
  const down = Math.min(1, (height * (1 - LEAST)) / (top + bottom || 1));
  return { top: top * down, right: right * across, bottom: bottom * down, left: left * across };
}

/** Has the camera look through the middle of the clear part instead of the whole view's. */
export function aim(
  camera: PerspectiveCamera,
  width: number,
  height: number,
  { top, right, bottom, left }: Insets,
): void {
  const x = (left + width - right) / 2;
  const y = (top + height - bottom) / 2;
  // The view is a window of a larger picture, with that point in its middle.
  const fullWidth = 2 * Math.max(x, width - x);
  const fullHeight = 2 * Math.max(y, height - y);
  camera.aspect = fullWidth / fullHeight;
  camera.setViewOffset(fullWidth, fullHeight, fullWidth / 2 - x, fullHeight / 2 - y, width, height);
}

/** Puts the camera where a box fills the clear part; gives the box's middle and the distance. */
export function frameTo(
  camera: PerspectiveCamera,
  width: number,
  height: number,
  { top, right, bottom, left }: Insets,
  box: Box3,
): { centre: Vector3; far: number } {
  const centre = box.getCenter(new Vector3());
  const picture = camera.view?.enabled ? camera.view.fullHeight : height;
  const focal = picture / (2 * Math.tan(MathUtils.degToRad(camera.fov) / 2));
  const halfWidth = Math.max(1, width - left - right) / 2;
  const halfHeight = Math.max(1, height - top - bottom) / 2;
  const across = new Vector3().crossVectors(UP, VIEW).normalize();
  const up = new Vector3().crossVectors(VIEW, across);

  let far = 0;
  for (const x of [box.min.x, box.max.x]) {
    for (const y of [box.min.y, box.max.y]) {
      for (const z of [box.min.z, box.max.z]) {
        const corner = new Vector3(x, y, z).sub(centre);
        const nearer = corner.dot(VIEW);
        far = Math.max(
          far,
          (Math.abs(corner.dot(across)) * focal) / halfWidth + nearer,
          (Math.abs(corner.dot(up)) * focal) / halfHeight + nearer,
        );
      }
    }
  }
  far *= MARGIN;
  camera.position.copy(centre).addScaledVector(VIEW, far);
  camera.near = far / 200;
  camera.far = far * 20;
  camera.up.copy(UP);
  camera.lookAt(centre);
  camera.updateProjectionMatrix();
  return { centre, far };
}
