type Size = { x: number; y: number };

const GAP = 6;

/** Lays things out in rows, the deepest first, in the middle of a plate; none when it is too small. */
export function inRows(
  sizes: readonly Size[],
  plate: { width: number; depth: number },
): Size[] | undefined {
  const order = sizes.map((size, index) => ({ ...size, index })).sort((a, b) => b.y - a.y);
  const rows: { things: typeof order; width: number; depth: number }[] = [];
  // Rows as wide as the whole is deep look best.
  const area = sizes.reduce((sum, { x, y }) => sum + (x + GAP) * (y + GAP), 0);
  const widest = Math.min(
    plate.width,
    Math.max(Math.sqrt(area) * 1.15, ...sizes.map(({ x }) => x)),
  );
  for (const thing of order) {
    const row = rows.at(-1);
    if (row && row.width + GAP + thing.x <= widest) {
      row.things.push(thing);
      row.width += GAP + thing.x;
    } else rows.push({ things: [thing], width: thing.x, depth: thing.y });
  }
  const depth = rows.reduce((sum, row) => sum + row.depth + GAP, -GAP);
  if (depth > plate.depth || rows.some(({ width }) => width > plate.width)) return undefined;
  const places: Size[] = [];
  let y = (plate.depth - depth) / 2;
  for (const row of rows) {
    let x = (plate.width - row.width) / 2;
    for (const thing of row.things) {
      places[thing.index] = { x, y };
      x += thing.x + GAP;
    }
    y += row.depth + GAP;
  }
  return places;
}
