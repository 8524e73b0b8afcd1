import { Box3, Vector3 } from "three";
import { near, type PartMesh } from "../../../geometry/part-mesh";
import { turnOf } from "../../../geometry/turns";
import type { BedItem, FindingCells } from "../../../protocol";
import { rotationOf } from "../../editor/view/plate-specs";

/** A triangle whose normal points down by less carries no support: it is over 60 degrees steep. */
const DOWN = -0.5;
/** In mm: how far a triangle's middle may lie beside a cell, and over or under it. */
const BESIDE = 0.25;
const APART = 1.5;

/** The triangles of a part, as it lies, where a slice found an overhang; in ascending order. */
export function trianglesUnder(
  part: PartMesh,
  item: Pick<BedItem, "rotation" | "placement">,
  { cellMm, cells }: FindingCells,
): number[] {
  const { placement } = item;
  if (!placement) return [];
  const turn = turnOf(rotationOf(item), placement.yawDegrees);
  const point = new Vector3();
  const turned = (points: ArrayLike<number>, i: number) =>
    point.fromArray(points, i).applyQuaternion(turn);

  const corners = part.geometry.getAttribute("position").array;
  const box = new Box3();
  for (let i = 0; i < corners.length; i += 3) box.expandByPoint(turned(corners, i));
  const shift = new Vector3(placement.x, placement.y, 0).sub(box.min);

  const isNear = nearCells(cells, cellMm / 2 + BESIDE);
  const found: number[] = [];
  for (let triangle = 0; triangle < part.triangles; triangle++) {
    if (turned(part.normals, 3 * triangle).z > DOWN) continue;
    if (isNear(turned(part.middles, 3 * triangle).add(shift))) found.push(triangle);
  }
  if (found.length > 0) return found;

  // Of a face that hangs over the air only in part, the middle may lie elsewhere.
  const back = turn.clone().invert();
  const touched = new Set<number>();
  for (let i = 0; i < cells.length; i += 3) {
    const { x, y, z } = point.fromArray(cells, i).sub(shift).applyQuaternion(back);
    for (const triangle of near(part, x, y, z, BESIDE)) touched.add(triangle);
  }
  return [...touched]
    .filter((triangle) => turned(part.normals, 3 * triangle).z <= DOWN)
    .sort((a, b) => a - b);
}

/** Tells of a point whether a cell is within reach; there may be many thousands of cells. */
function nearCells(cells: readonly number[], reach: number): (point: Vector3) => boolean {
  const square = (x: number, y: number) =>
    `${Math.floor(x / reach / 2)} ${Math.floor(y / reach / 2)}`;
  const middles = new Map<string, Vector3[]>();
  for (let i = 0; i < cells.length; i += 3) {
    const middle = new Vector3().fromArray(cells, i);
    const key = square(middle.x, middle.y);
    const there = middles.get(key);
    if (there) there.push(middle);
    else middles.set(key, [middle]);
  }
  return ({ x, y, z }) => {
    const isNear = (cell: Vector3) =>
      Math.max(Math.abs(cell.x - x), Math.abs(cell.y - y)) <= reach &&
      Math.abs(cell.z - z) <= APART;
    // What is within reach lies in the squares of these corners.
    const near = [x - reach, x + reach].flatMap((a) =>
      [y - reach, y + reach].map((b) => square(a, b)),
    );
    return near.some((key) => middles.get(key)?.some(isNear));
  };
}
