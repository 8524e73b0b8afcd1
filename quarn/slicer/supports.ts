/*
 * Works out supports for the hanging spots of a part, as lines to draw and as an estimate of
 * plastic. Both go by the same table of styles: supportLines hands the spots to the style's way of
 * laying, while supportVolume only multiplies the room under them by a share. The drawing is made
 * layer by layer, and its layers move apart as it gets heavier, so it does not show real print
 * layers.
 */
import type { SupportStyle } from "../../geometry/held-triangles";
import { cellMiddle, type Grid, type Hanging, type Place } from "../mesh/overhangs";

/** The slicer leaves this much air between a support and what it holds. */
const GAP = 0.2;

/** More points than this would only make a drawing slow. */
const MOST_POINTS = 40_000;

const SPACING = 2.5;
const TRUNK = 14;
const LEAN = Math.tan((40 * Math.PI) / 180);

/** Lines of x, y and z, as the nozzle would lay them. */
export type Toolpath = number[];

/** How each is laid, and how much of the room under a part it fills. */
const STYLES: Record<
  SupportStyle,
  { lay(grid: Grid, places: readonly Hanging[][]): Toolpath[]; fills: number }
> = {
  normal: { lay: (grid, places) => columns(grid, places.flat()), fills: 0.14 },
  tree: { lay: branches, fills: 0.06 },
};

export function supportLines(
  grid: Grid,
  places: readonly Place[],
  style: SupportStyle,
): Toolpath[] {
  // A gap is left above and below, so a spot with 0.4 mm of room or less has nothing to draw. Its
  // place stays in the list, perhaps empty.
  const roomy = places.map(({ spots }) => spots.filter(({ z, floor }) => z - floor > 2 * GAP));
  return STYLES[style].lay(grid, roomy);
}

/** How much plastic the supports take, in mm³. */
export function supportVolume(grid: Grid, places: readonly Place[], style: SupportStyle): number {
  // Heights are summed over cells, so times the cell's area they give mm³. With 100 cells of 1 mm,
  // each 15 mm high, that is 1500, of which normal supports take 210 and trees 90.
  const room = places.flatMap((place) => place.spots).reduce((sum, it) => sum + it.z - it.floor, 0);
  return room * grid.side ** 2 * STYLES[style].fills;
}

/** Every so many millimetres a layer, so that the whole stays within what can be drawn. */
function* layers(spots: readonly Hanging[], pointsInLayer: number): Generator<number> {
  const top = spots.reduce((most, { z }) => Math.max(most, z), 0);
  // At a top of 20 mm with 4000 points a layer the step is 2 mm: ten layers, 40,000 points.
  // Without spots the top is 0 and no layer comes out.
  const step = Math.max(0.8, (top * pointsInLayer) / MOST_POINTS);
  for (let z = step / 2; z < top - GAP; z += step) yield z;
}

function columns(grid: Grid, spots: readonly Hanging[]): Toolpath[] {
  // With cells of 0.5 mm, each fifth row is drawn. Larger cells must not bring this down to 0,
  // which would break the remainder below.
  const every = Math.max(1, Math.round(SPACING / grid.side));
  const rows = new Map<number, Hanging[]>();
  for (const spot of spots) {
    const j = Math.floor(spot.cell / grid.nx);
    if (j % every === 0) rows.set(j, [...(rows.get(j) ?? []), spot]);
  }
  // Runs are found by comparing neighbours, so the cells must be in order.
  for (const row of rows.values()) row.sort((a, b) => a.cell - b.cell);
  const lines: Toolpath[] = [];
  for (const z of layers(spots, rows.size * 4)) {
    for (const row of rows.values()) {
      let start: number | undefined;
      let last = -1;
      // Closes the open run, if there is one. Half a cell is added at both ends, so even a single
      // cell gives a line.
      const end = () => {
        if (start === undefined) return;
        const [x0, y] = cellMiddle(grid, start);
        const half = grid.side / 2;
        lines.push([x0 - half, y, z, cellMiddle(grid, last)[0] + half, y, z]);
        start = undefined;
      };
      for (const spot of row) {
        if (z <= spot.floor + GAP || z >= spot.z - GAP) continue;
        // A missing or skipped cell breaks the line: cells 4, 5 and 8 give one line over 4 and 5,
        // and another over 8.
        if (spot.cell > last + 1) end();
        start ??= spot.cell;
        last = spot.cell;
      }
      end();
    }
  }
  return lines;
}

type Tip = { x: number; y: number; z: number; floor: number };

function branches(grid: Grid, places: readonly Hanging[][]): Toolpath[] {
  const every = Math.max(1, Math.round((2 * SPACING) / grid.side));
  const isKnot = ({ cell }: Hanging) =>
    (cell % grid.nx) % every === 0 && Math.floor(cell / grid.nx) % every === 0;
  const held = places.flatMap((spots) => {
    // Half an odd length is cut down by slice, so five spots give the one at index 2. An empty
    // place gives none.
    const knots = spots.filter(isKnot);
    // A small place may lie between the knots.
    return knots.length > 0 ? knots : spots.slice(spots.length / 2, spots.length / 2 + 1);
  });
  const tips = held.map(({ cell, z, floor }): Tip => {
    const [x, y] = cellMiddle(grid, cell);
    return { x, y, z, floor };
  });
  const trees: Tip[][] = [];
  for (const tip of tips) {
    // A tip is compared with the first tip of a tree only, so the order of the tips decides the
    // grouping, and two tips of one tree can be up to 28 mm apart.
    const near = trees.find(
      ([first]) =>
        first &&
        Math.abs(first.floor - tip.floor) < 1 &&
        Math.hypot(first.x - tip.x, first.y - tip.y) <= TRUNK,
    );
    if (near) near.push(tip);
    else trees.push([tip]);
  }
  const lines: Toolpath[] = [];
  for (const z of layers(held, tips.length * 9)) {
    for (const tree of trees) {
      const x = tree.reduce((sum, tip) => sum + tip.x, 0) / tree.length;
      const y = tree.reduce((sum, tip) => sum + tip.y, 0) / tree.length;
      const away = (tip: Tip) => Math.hypot(tip.x - x, tip.y - y);
      // The branches part low enough that none leans more than 40° from upright. A tip at 20 mm
      // that is 8.39 mm away from the trunk needs 10 mm of height, so they part at 10. If this
      // falls below the floor, no trunk is drawn.
      const join = Math.min(...tree.map((tip) => tip.z - away(tip) / LEAN));
      if (z <= (tree[0]?.floor ?? 0)) continue;
      if (z <= join) {
        lines.push(ring(x, y, z, 1.8));
        continue;
      }
      for (const tip of tree) {
        if (z >= tip.z - GAP) continue;
        // Grows from 0 at the trunk to 1 at the tip: parted at 10, with a tip at 20, the branch is
        // halfway out at 15.
        const part = (z - join) / (tip.z - join || 1);
        lines.push(ring(x + (tip.x - x) * part, y + (tip.y - y) * part, z, 0.8));
      }
    }
  }
  return lines;
}

/**
 * Nine points make eight sides, as the last comes back to the first and closes the ring.
 */
function ring(x: number, y: number, z: number, radius: number): Toolpath {
  return Array.from({ length: 9 }, (_, i) => {
    const angle = (i / 8) * Math.PI * 2;
    return [x + radius * Math.cos(angle), y + radius * Math.sin(angle), z];
  }).flat();
}
