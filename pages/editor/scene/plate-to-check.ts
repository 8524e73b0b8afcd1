import type { CheckPlate } from "../../../engine/bed-records";
import { holds } from "../../../geometry/held-triangles";
import type { PartShape, PlateShape } from "./records";

/** What the engine's check is told of a plate and the parts that stand on it. */
export function plateToCheck(
  id: string,
  { width, depth, height, keepOut, gap }: PlateShape,
  parts: readonly PartShape[],
): CheckPlate {
  const items = parts
    .filter(({ sha }) => sha)
    .map((part) => {
      const { id, sha: mesh, name, rotation, x, y, yaw, color } = part;
      return { id, mesh, name, rotation, x, y, yaw, color, supported: holds(part) };
    });
  return { id, width, depth, height, keepOut, gap, items };
}
