import { fill, type Laid, neatly } from "./fill";
import type { Piece } from "./pack";
import { Plate } from "./plate";
import { type EngineBed, type Place, type Rectangle, TOWER_GAP } from "./records";
import type { Stance } from "./stance";
import { towerOn } from "./tower";

/** In mm, where a plate says nothing. */
const USUAL_GAP = 3;
/** What is left free of a plate's rim where there is room to spare: the nozzle swings out a little. */
const RIMS = [2, 1, 0];

/** A part that stays where it is. */
export interface Standing {
  stance: Stance;
  place: Pick<Place, "x" | "y">;
  color: string;
}

/** A plate to lay parts on. */
export interface Site {
  bed: EngineBed;
  /** For a new one: the given plate that it is made like. */
  like?: string;
  standing: Standing[];
}

export const apartOn = ({ gap = USUAL_GAP, brim = 0 }: EngineBed): number =>
  Math.max(gap, 2 * brim);

/** Between parts and the prime tower, which has its own brim already. */
const aroundTower = ({ gap = TOWER_GAP, brim = 0 }: EngineBed): number => Math.max(gap, brim);

/** What a part is printed in: its own colour, or else its plate's. */
export const colorOf = (item: { color?: string }, bed: { color?: string }): string =>
  (item.color ?? bed.color ?? "").toLowerCase();

/** What a plate takes of some pieces. */
export interface Share {
  site: Site;
  laid: Laid[];
  /** A prime tower is to stand there. */
  tower?: Rectangle;
  /** It is a single piece that is larger than the plate. */
  alone?: boolean;
}

/** Lays as many pieces around what stands there as have room, with a prime tower if it takes one. */
export function layOn(site: Site, pieces: readonly Piece[]): Share {
  const { bed, standing } = site;
  const colors = colorsOf(standing);
  if (colorsOf(standing, pieces).size === 1) return layAround(site, pieces);
  const tower =
    colors.size > 1
      ? closestTower(bed.room, standing, aroundTower(bed))
      : towerAmong(bed.room, standing, aroundTower(bed));
  const share = tower || colors.size > 1 ? layAround(site, pieces, tower) : undefined;
  const laid = share?.laid.map(({ piece }) => piece);
  if (share && (laid?.length === pieces.length || colorsOf(standing, laid).size > 1)) return share;
  // One colour alone needs no tower, and has more room without.
  const largest = pieces.reduce((a, b) => (b.area > a.area ? b : a));
  const { color } = standing[0] ?? largest;
  const alike = pieces.filter((piece) => piece.color === color);
  return layAround(site, alike);
}

export function colorsOf(...lists: (readonly { color: string }[] | undefined)[]): Set<string> {
  return new Set(lists.flatMap((list = []) => list.map(({ color }) => color)));
}

/** A piece that has no room as it should: in the middle, as far as it can on the plate. */
export function layAlone({ bed: { room } }: Site, piece: Piece): Laid {
  const { w, h, keepOut = [] } = room;
  const plate = new Plate(w, h);
  for (const area of keepOut) plate.clear(area, 0);
  const [laid] = fill([piece], plate, 0);
  if (laid) return laid;
  const [stance] = piece.stances as [Stance];
  const { width, depth } = stance.shadow;
  return { piece, stance, x: (w - width) / 2, y: (h - depth) / 2 };
}

function layAround(site: Site, pieces: readonly Piece[], tower?: Rectangle): Share {
  return { site, tower, laid: fill(pieces, plateOf(site, tower), apartOn(site.bed)) };
}

/** The same pieces laid as one would by hand; `steady` ones rather keep the way they stand. */
export function neatened({ site, laid, tower }: Share, steady: boolean): Laid[] {
  const plates = RIMS.map((rim) => plateOf(site, tower, rim));
  return neatly(laid, plates, apartOn(site.bed), steady);
}

function plateOf({ bed, standing }: Site, tower?: Rectangle, rim = 0): Plate {
  const apart = apartOn(bed);
  const plate = new Plate(bed.room.w, bed.room.h, rim + (bed.brim ?? 0));
  for (const area of bed.room.keepOut ?? []) plate.clear(area, apart);
  for (const { stance, place } of standing) {
    const { width, depth } = stance.shadow;
    // What is larger than the plate lies there alone.
    if (width > bed.room.w || depth > bed.room.h) plate.clear(whole(bed.room), 0);
    else plate.stand(stance, place, apart);
  }
  if (tower) plate.clear(tower, aroundTower(bed));
  return plate;
}

const whole = ({ w, h }: { w: number; h: number }): Rectangle => ({ x0: 0, y0: 0, x1: w, y1: h });

/** Where the prime tower goes among parts that stand. */
export function towerAmong(
  { w, h, keepOut = [] }: { w: number; h: number; keepOut?: Rectangle[] },
  standing: readonly Standing[],
  gap: number,
): Rectangle | undefined {
  const plate = new Plate(w, h);
  for (const area of keepOut) plate.clear(area, 0);
  for (const { stance, place } of standing) plate.stand(stance, place, gap);
  return towerOn(plate);
}

/**
 * The same where parts of several colours stand already: with as much room around it as there is, as
 * they may have brims, and rather close to them than nowhere.
 */
export function closestTower(
  room: Parameters<typeof towerAmong>[0],
  standing: readonly Standing[],
  gap = 0,
): Rectangle | undefined {
  for (let by = Math.max(gap, TOWER_GAP); by > 0; by--) {
    const tower = towerAmong(room, standing, by);
    if (tower) return tower;
  }
  return towerAmong(room, standing, 0);
}
