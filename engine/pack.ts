import type { Stance } from "./stance";
import type { Ground } from "./taken-cells";

/** A part that looks for a place: its stances, the one preferred first. */
export interface Piece {
  id: string;
  /** Copies of one part share it. */
  kind: string;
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

/** A way of choosing a piece's place among those it has room in. */
export type Way = (ground: Ground, apart: number) => (piece: Piece) => Spot | undefined;

/** Lays pieces one after another; leaves out what has no room, or ends there when `all` have to fit. */
export function pack(
  pieces: readonly Piece[],
  ground: Ground,
  apart: number,
  way: Way,
  all = false,
): Spot[] {
  const spots: Spot[] = [];
  const choose = way(ground, apart);
  for (const piece of pieces) {
    const spot = choose(piece);
    if (!spot && all) return spots;
    if (!spot) continue;
    const { cells, margin } = spot.stance.grown(apart);
    ground.take(cells, spot.x - margin, spot.y - margin);
    spots.push(spot);
  }
  return spots;
}
