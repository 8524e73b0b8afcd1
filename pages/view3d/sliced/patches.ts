/*
 * Turns flat lists of cell centres into one unindexed geometry, two triangles for each cell.
 */
import { BufferGeometry, Float32BufferAttribute } from "three";
import type { FindingCells } from "../../../protocol";

/** The cells of all findings as squares; nothing where there are none. */
export function patchesOf(findings: readonly FindingCells[]): BufferGeometry | undefined {
  const corners: number[] = [];
  for (const { cellMm, cells } of findings) {
    const h = cellMm / 2;
    // Stops before an incomplete triple at the end of the list.
    for (let i = 0; i + 2 < cells.length; i += 3) {
      const [x = 0, y = 0, z = 0] = cells.slice(i, i + 3);
      const [left, right, front, back] = [x - h, x + h, y - h, y + h];
      // With `cellMm` 2, a cell at (5, 5) spans 4 to 6 both ways, wound counterclockwise seen from
      // above.
      corners.push(left, front, z, right, front, z, right, back, z);
      corners.push(left, front, z, right, back, z, left, back, z);
    }
  }
  if (corners.length === 0) return undefined;
  return new BufferGeometry().setAttribute("position", new Float32BufferAttribute(corners, 3));
}
