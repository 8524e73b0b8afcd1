interface PlateSize {
  width: number;
  depth: number;
}

/** Where a plate's corner of least x and least y stands in the view. */
export interface Corner {
  x: number;
  y: number;
}

/** In mm, between the plates of a row and between rows. */
const GAP = 60;

/** How many plates stand in one row. */
function across(plates: number): number {
  return plates <= 3 ? Math.max(1, plates) : Math.ceil(Math.sqrt(plates));
}

/** Stands plates side by side in rows, the first row furthest back. */
export function layOut(plates: readonly PlateSize[]): Corner[] {
  const perRow = across(plates.length);
  const corners: Corner[] = [];
  let y = 0;
  for (let start = Math.floor((plates.length - 1) / perRow) * perRow; start >= 0; start -= perRow) {
    const row = plates.slice(start, start + perRow);
    let x = 0;
    const places = row.map(({ width }) => {
      const corner = { x, y };
      x += width + GAP;
      return corner;
    });
    corners.unshift(...places);
    y += Math.max(...row.map(({ depth }) => depth)) + GAP;
  }
  return corners;
}

/** The plate nearest to a point; -1 when there are none. */
export function plateAt(
  plates: readonly PlateSize[],
  corners: readonly Corner[],
  x: number,
  y: number,
): number {
  let nearest = -1;
  let least = Number.POSITIVE_INFINITY;
  plates.forEach((plate, i) => {
    const away = distance(plate, corners[i] as Corner, x, y);
    if (away >= least) return;
    least = away;
    nearest = i;
  });
  return nearest;
}

/** The first plate that holds a point, its edges included; else -1. */
export function plateUnder(
  plates: readonly PlateSize[],
  corners: readonly Corner[],
  x: number,
  y: number,
): number {
  return plates.findIndex((plate, i) => distance(plate, corners[i] as Corner, x, y) === 0);
}

function distance({ width, depth }: PlateSize, corner: Corner, x: number, y: number): number {
  return Math.hypot(
    Math.max(corner.x - x, 0, x - corner.x - width),
    Math.max(corner.y - y, 0, y - corner.y - depth),
  );
}
