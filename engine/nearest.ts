/*
 * Finds the spot closest to a wanted one where a shape fits on the ground: first the wanted spot
 * itself, then whole cells by squared distance.
 */
import type { Slab } from "./bitmap";
import type { Ground } from "./taken-cells";

/** What looks for a place, in cells. */
interface Footing {
  slabs: readonly Slab[];
  width: number;
  height: number;
}

/** Where it has room nearest to a place; between two cells if both are free. */
export function nearest(
  ground: Ground,
  { slabs, width, height }: Footing,
  x: number,
  y: number,
): { x: number; y: number } | undefined {
  // The last column, itself allowed, while rows is a count: a shape as wide as the ground still
  // has column 0.
  const across = ground.taken.width - width;
  const rows = ground.taken.height - height + 1;
  if (across < 0 || rows <= 0) return undefined;
  const closed = ground.closed(slabs, 0, rows, across);
  const free = (x: number, y: number) =>
    x >= 0 && y >= 0 && x <= across && y < closed.height && !closed.has(x, y);
  const round = [Math.floor, Math.ceil];
  // At x 2.5 and y 4, cells (2, 4) and (3, 4) must both be free; the fraction is then kept.
  if (round.every((a) => round.every((b) => free(a(x), b(y))))) return { x, y };
  let found: { x: number; y: number } | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (let row = 0; row < closed.height; row++) {
    const aside = (row - y) ** 2;
    // No break here: rows before y come nearer as the scan goes on.
    if (aside >= least) continue;
    for (let column = 0; column <= across; column++) {
      const far = aside + (column - x) ** 2;
      if (far >= least || closed.has(column, row)) continue;
      least = far;
      found = { x: column, y: row };
    }
  }
  return found;
}
