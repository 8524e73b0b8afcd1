import type { EngineBed, Place, Rectangle } from "../../pages/editor/engine/records";
import { type Filled, fill, type Laid, leftOf } from "./fill";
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
export function layOn(site: Site, pieces: readonly Piece[]): Filled {
  const { bed, standing } = site;
  const colors = colorsOf(standing);
  if (colorsOf(standing, pieces).size === 1) return layAround(site, pieces);
  const tower = towerAmong(bed.room, standing, bed.gap);
  const filled = tower || colors.size > 1 ? layAround(site, pieces, tower) : undefined;
  const used = colorsOf(
    standing,
    filled?.laid.map(({ piece }) => piece),
  );
  if (filled && (filled.left.length === 0 || used.size > 1)) return filled;
  // One colour alone needs no tower, and has more room without.
  const largest = pieces.reduce((a, b) => (b.area > a.area ? b : a));
  const { color } = standing[0] ?? largest;
  const alone = layAround(
    site,
    pieces.filter((piece) => piece.color === color),
  );
  return { laid: alone.laid, left: leftOf(pieces, alone.laid) };
}

function colorsOf(...lists: (readonly { color: string }[] | undefined)[]): Set<string> {
  return new Set(lists.flatMap((list = []) => list.map(({ color }) => color)));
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

function layAround({ bed, standing }: Site, pieces: readonly Piece[], tower?: Rectangle): Filled {
  const apart = apartOn(bed);
  const plate = new Plate(bed.room.w, bed.room.h, bed.brim);
  for (const area of bed.room.keepOut ?? []) plate.clear(area, apart);
  for (const { stance, place } of standing) plate.stand(stance, place, apart);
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
