import type { EngineBed, Place, Rectangle } from "../../pages/editor/engine/records";
import { type Filled, fill, type Laid } from "./fill";
import type { Piece } from "./pack";
import { Plate } from "./plate";
import type { Stance } from "./stance";
import { towerOn } from "./tower";

/** In mm, where a plate says nothing. */
const USUAL_GAP = 3;
/** The least room around a prime tower, unless the person has parts stand closer. */
const TOWER_GAP = 6;

/** A part that stays where it is. */
export interface Standing {
  stance: Stance;
  place: Pick<Place, "x" | "y">;
  color: string;
}

/** A plate to lay parts on. */
export interface Site {
  bed: EngineBed;
  standing: Standing[];
}

export const apartOn = ({ gap = USUAL_GAP, brim = 0 }: EngineBed): number =>
  Math.max(gap, 2 * brim);

/** Lays as many pieces around what stands there as have room, with a prime tower if it takes one. */
export function layOn({ bed, standing }: Site, pieces: readonly Piece[]): Filled {
  const colors = new Set([...standing, ...pieces].map(({ color }) => color));
  const filled = fillAround(bed, standing, pieces, colors.size > 1);
  if (colors.size === 1 || filled.left.length === 0) return filled;
  const used = new Set(
    [...standing, ...filled.laid.map(({ piece }) => piece)].map((it) => it.color),
  );
  if (used.size > 1) return filled;
  // One colour alone needs no tower, and may have more room without.
  const largest = pieces.reduce((a, b) => (b.area > a.area ? b : a));
  const { color } = standing[0] ?? largest;
  const alone = pieces.filter((piece) => piece.color === color);
  const { laid } = fillAround(bed, standing, alone, false);
  const there = new Set(laid.map(({ piece }) => piece));
  return { laid, left: pieces.filter((piece) => !there.has(piece)) };
}

/** A piece that has no room as it should: in the middle, as far as it can on the plate. */
export function layAlone({ bed: { room } }: Site, piece: Piece): Laid {
  const { w, h, keepOut = [] } = room;
  const plate = new Plate(w, h);
  for (const area of keepOut) plate.clear(area, 0);
  const [laid] = fill([piece], plate, 0).laid;
  if (laid) return laid;
  const [stance] = piece.stances as [Stance];
  const { width, depth } = stance.shadow;
  return { piece, stance, x: (w - width) / 2, y: (h - depth) / 2 };
}

function fillAround(
  bed: EngineBed,
  standing: readonly Standing[],
  pieces: readonly Piece[],
  withTower: boolean,
): Filled {
  const apart = apartOn(bed);
  const plate = new Plate(bed.room.w, bed.room.h, bed.brim);
  for (const area of bed.room.keepOut ?? []) plate.clear(area, apart);
  for (const { stance, place } of standing) plate.stand(stance, place, apart);
  const tower = withTower && towerAmong(bed.room, standing, bed.gap);
  if (tower) plate.clear(tower, bed.gap ?? TOWER_GAP);
  return fill(pieces, plate, apart);
}

/** Where the prime tower goes among parts that stand. */
export function towerAmong(
  { w, h, keepOut = [] }: { w: number; h: number; keepOut?: Rectangle[] },
  standing: readonly Standing[],
  gap = TOWER_GAP,
): Rectangle | undefined {
  const plate = new Plate(w, h);
  for (const area of keepOut) plate.clear(area, 0);
  for (const { stance, place } of standing) plate.stand(stance, place, gap);
  return towerOn(plate);
}
