import type { Bitmap } from "./bitmap";
import type { Ground } from "./ground";
import type { Stance } from "./stance";

/** A part that looks for a place: its stances, the one preferred first. */
export interface Piece {
  id: string;
  color: string;
  stances: Stance[];
  /** What it covers, in cells. */
  area: number;
}

/** Where a piece stands, its corner told in cells. */
export interface Spot {
  piece: Piece;
  stance: Stance;
  x: number;
  y: number;
}

/** What the pieces laid so far reach to. */
interface Reach {
  x: number;
  y: number;
}

/** The lower, the better is a place that ends at x and y. */
export type Rule = (x: number, y: number, reach: Reach) => number;

/** Rows from the front; and a group that grows no more than it must. */
export const RULES: readonly Rule[] = [
  (x, y) => y * 1e4 + x,
  (x, y, reach) => Math.max(x, reach.x) * Math.max(y, reach.y) * 1e3 + x + y,
];

/** Lays pieces one after another, each where the rule likes it best; leaves out what has no room. */
export function pack(
  pieces: readonly Piece[],
  ground: Ground,
  apart: number,
  rule: Rule,
  all = false,
): Spot[] {
  const spots: Spot[] = [];
  const reach = { x: 0, y: 0 };
  const full = new Set<Stance>();
  for (const piece of pieces) {
    const spot = best(piece, ground, rule, reach, full);
    if (!spot && all) return spots;
    if (!spot) continue;
    const { cells, margin } = spot.stance.grown(apart);
    ground.take(cells, spot.x - margin, spot.y - margin);
    reach.x = Math.max(reach.x, spot.x + spot.stance.shadow.cells.width);
    reach.y = Math.max(reach.y, spot.y + spot.stance.shadow.cells.height);
    spots.push(spot);
  }
  return spots;
}

function best(
  piece: Piece,
  ground: Ground,
  rule: Rule,
  reach: Reach,
  full: Set<Stance>,
): Spot | undefined {
  let found: Spot | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (const stance of piece.stances) {
    const { width, height } = stance.shadow.cells;
    if (full.has(stance) || width > ground.taken.width) continue;
    const closed = ground.closed(stance.slabs, height);
    let any = false;
    for (let y = 0; y < closed.height; y++) {
      const x = firstFree(closed, y, ground.taken.width - width);
      if (x < 0) continue;
      any = true;
      const cost = rule(x + width, y + height, reach);
      if (cost >= least) continue;
      least = cost;
      found = { piece, stance, x, y };
    }
    // What is laid later leaves it no more room.
    if (!any) full.add(stance);
  }
  return found;
}

/** The first cell of a row up to `last` that is not set; -1 when there is none. */
function firstFree({ bits, across }: Bitmap, row: number, last: number): number {
  for (let i = 0; 32 * i <= last; i++) {
    const free = ~(bits[row * across + i] as number);
    if (free === 0) continue;
    const x = 32 * i + 31 - Math.clz32(free & -free);
    return x <= last ? x : -1;
  }
  return -1;
}
