import {
  heldTriangles,
  type SupportEstimate,
  type SupportRequest,
  type SupportStyle,
} from "../../../geometry/held-triangles";
import { heightOf, type Turn, uprightOf } from "../../../geometry/overhangs";
import { branches } from "./branches";
import { columns } from "./columns";
import { gridOf, Heights, ROOM, type Spans } from "./grid";

const NONE: SupportEstimate = { body: new Float32Array(), lines: new Float32Array() };

/** Faces that point up by less are walls; turned ones are never quite upright. */
const WALL = 1e-4;

const BUILT: Record<SupportStyle, typeof branches> = { normal: columns, tree: branches };

/** Roughly the supports that the slicer would make, quickly enough to follow a brush. */
export function estimateSupports(request: SupportRequest): SupportEstimate {
  const { part, turn, lowest, want } = request;
  const held = heldTriangles(request);
  if (held.length === 0) return NONE;
  const corners = turned(part.geometry.getAttribute("position").array as Float32Array, turn);
  const grid = gridOf(corners, held);
  const over = new Heights(grid);
  for (const triangle of held) over.scan(corners, triangle, true);
  const tops = new Heights(grid);
  const undersides = new Heights(grid);
  const upright = uprightOf(turn);
  for (let triangle = 0; triangle < part.triangles; triangle++) {
    const up = heightOf(part.normals, 3 * triangle, upright);
    if (Math.abs(up) > WALL) (up > 0 ? tops : undersides).scan(corners, triangle, false);
  }
  const floorBelow = (cell: number, height: number) => tops.floorBelow(cell, height, lowest);
  const spans = Array.from(
    { length: grid.nx * grid.ny },
    (_, cell): Spans =>
      over.over(cell).flatMap((height) => {
        const floor = floorBelow(cell, height);
        // Parts are often made of solids pushed into one another: such a face hangs over no air.
        const inside = tops.countFrom(cell, height) > undersides.countFrom(cell, height);
        return inside || height - floor <= ROOM ? [] : [floor, height];
      }),
  );
  return BUILT[want.style](grid, spans, floorBelow);
}

/** Points, three numbers each, after a turn. */
function turned(points: Float32Array, { x, y, z, w }: Turn): Float32Array {
  const xx = 1 - 2 * (y * y + z * z);
  const xy = 2 * (x * y - w * z);
  const xz = 2 * (x * z + w * y);
  const yx = 2 * (x * y + w * z);
  const yy = 1 - 2 * (x * x + z * z);
  const yz = 2 * (y * z - w * x);
  const [zx, zy, zz] = uprightOf({ x, y, z, w });
  const out = new Float32Array(points.length);
  for (let i = 0; i < out.length; i += 3) {
    const px = points[i] as number;
    const py = points[i + 1] as number;
    const pz = points[i + 2] as number;
    out[i] = xx * px + xy * py + xz * pz;
    out[i + 1] = yx * px + yy * py + yz * pz;
    out[i + 2] = zx * px + zy * py + zz * pz;
  }
  return out;
}
