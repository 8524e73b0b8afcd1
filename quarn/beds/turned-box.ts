import type { BedItem } from "../../protocol";

/** The box around a part as it is turned, before it is turned about the vertical. */
export function turnedBox({ mesh, rotation }: Pick<BedItem, "mesh" | "rotation">) {
  const { x: a = 0, y: b = 0, z: c = 0 } = mesh ?? {};
  const { x, y, z, w } = rotation ?? { x: 0, y: 0, z: 0, w: 1 };
  const along = (i: number, j: number, k: number) =>
    Math.abs(i) * a + Math.abs(j) * b + Math.abs(k) * c;
  return {
    x: along(1 - 2 * (y * y + z * z), 2 * (x * y - w * z), 2 * (x * z + w * y)),
    y: along(2 * (x * y + w * z), 1 - 2 * (x * x + z * z), 2 * (y * z - w * x)),
    z: along(2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)),
  };
}
