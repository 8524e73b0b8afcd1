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

/** Rows from the front; a group that grows no more than it must; and out from the corner. */
export const RULES: readonly Rule[] = [
  (x, y) => y * 1e4 + x,
  (x, y, reach) => Math.max(x, reach.x) * Math.max(y, reach.y) * 1e3 + x + y,
  (x, y) => (x + y) * 1e3 + y,
];

/** So many rows are looked at together: most pieces find their place in the first with any room. */
const BAND = 32;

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
  /** The first row that may have room, which later pieces only move back. */
  const open = new Map<Stance, number>();
  for (const piece of pieces) {
    const spot = best(piece, ground, rule, reach, open);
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
  open: Map<Stance, number>,
): Spot | undefined {
  let found: Spot | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (const stance of piece.stances) {
    const { width, height } = stance.shadow.cells;
    const across = ground.taken.width - width;
    const end = across < 0 ? 0 : ground.taken.height - height + 1;
    let first = open.get(stance) ?? 0;
    let any = false;
    for (let from = first; from < end; from += BAND) {
      // Further back it can only be worse.
      if (rule(width, from + height, reach) >= least) break;
      const closed = ground.closed(stance.slabs, from, Math.min(BAND, end - from), across);
      for (let row = 0; row < closed.height; row++) {
        const x = firstFree(closed, row, across);
        if (x < 0) continue;
        if (!any) first = from + row;
        any = true;
        const cost = rule(x + width, from + row + height, reach);
        if (cost >= least) continue;
        least = cost;
        found = { piece, stance, x, y: from + row };
      }
      if (!any) first = from + BAND;
    }
    open.set(stance, first);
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
