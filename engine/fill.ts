import { Bitmap } from "./bitmap";
import { nearest } from "./nearest";
import { type Piece, pack, type Spot } from "./pack";
import { inGroup, inRows, snugly } from "./placing";
import type { Plate } from "./plate";
import { CELL, type Stance } from "./stance";
import { Ground, slabsOf } from "./taken-cells";

/** A piece where it is to stand, in mm from the plate's corner. */
export interface Laid {
  piece: Piece;
  stance: Stance;
  x: number;
  y: number;
}

/** How much of a square pieces fill at best, with the room between them. */
const DENSEST = 0.95;
/** From one square tried to the next. */
const WIDER = 1.07;
/** Pieces that all stand the same way look tidier, and may take a square so much wider. */
const TIDY = 1.15;

const WAYS = [inRows, inGroup, snugly];
/** With more pieces than this the quickest way will do, as there are small ones for every gap. */
const MANY = 150;
/** In how many orders pieces are tried that nearly fit; and how much of the free ground they cover then. */
const TRIES = 8;
const NEARLY = 0.75;

/** Lays as many pieces on a plate as it has room for. */
export function fill(pieces: readonly Piece[], plate: Plate, apart: number): Laid[] {
  return centred(packed(largestFirst(pieces), plate.ground, apart), plate) ?? [];
}

/**
 * Lays pieces that a plate has room for as one would by hand: together near its middle, if they fit
 * so. The first of the plates on which they do is taken: each is the same with less of its rim left
 * free. With `steady` they keep the way they stand, unless only a turn gives them room.
 */
export function neatly(
  laid: Laid[],
  plates: readonly Plate[],
  apart: number,
  steady: boolean,
): Laid[] {
  const pieces = largestFirst(laid.map(({ piece }) => piece));
  for (const ways of steady ? [alike(pieces), pieces] : [pieces]) {
    for (const plate of plates) {
      const near = block(ways, plate, apart) ?? around(ways, plate, apart);
      if (near) return near;
    }
  }
  for (const plate of plates.slice(0, -1)) {
    const snug = fill(pieces, plate, apart);
    if (snug.length === pieces.length) return snug;
  }
  return laid;
}

/** Pieces that only stand as they do best. */
const alike = (pieces: readonly Piece[]): Piece[] =>
  pieces.map((piece) => ({ ...piece, stances: piece.stances.slice(0, 1) }));

const largestFirst = (pieces: readonly Piece[]) => [...pieces].sort((a, b) => b.area - a.area);

/** All pieces in about the smallest square that takes them, as near the middle as that has room. */
function block(pieces: readonly Piece[], plate: Plate, apart: number): Laid[] | undefined {
  const { width, height } = plate.ground.taken;
  const area = pieces.reduce((sum, { area, stances: [stance] }) => {
    return sum + (area + (stance?.grown(apart).cells.count() ?? 0)) / 2;
  }, 0);
  const within = (pieces: readonly Piece[], side: number) => {
    const across = Math.min(width, Math.ceil(side));
    const back = Math.min(height, Math.ceil((side * side) / across));
    for (const way of [inRows, inGroup]) {
      const spots = pack(pieces, new Ground(across, back), apart, way, true);
      if (spots.length === pieces.length) return spots;
    }
    return undefined;
  };
  const steady = alike(pieces);
  const most = Math.max(width, height);
  for (let side = Math.sqrt(area / DENSEST); side < most; side *= WIDER) {
    const spots = within(pieces, side);
    if (!spots) continue;
    const tidy = within(steady, side) ?? within(steady, Math.min(most, side * TIDY));
    const laid = (tidy && centred(tidy, plate, apart)) ?? centred(spots, plate, apart);
    if (laid) return laid;
  }
  return undefined;
}

/** Each piece by itself where there is room nearest to the middle, around what stands there. */
function around(pieces: readonly Piece[], plate: Plate, apart: number): Laid[] | undefined {
  if (!plate.used) return undefined;
  const free = plate.copy();
  const laid: Laid[] = [];
  for (const piece of pieces) {
    let found: Laid | undefined;
    for (const stance of piece.stances) {
      [found] = centred([{ piece, stance, x: 0, y: 0 }], free) ?? [];
      if (found) break;
    }
    if (!found) return undefined;
    free.stand(found.stance, found, apart);
    laid.push(found);
  }
  return laid;
}

/** What the way of packing that gets most on the ground lays there. */
function packed(pieces: readonly Piece[], ground: Ground, apart: number): Spot[] {
  const covered = (spots: readonly { piece: Piece }[]) =>
    spots.reduce((sum, { piece }) => sum + piece.area, 0);
  let best: Spot[] = [];
  for (const way of pieces.length > MANY ? [inRows] : WAYS) {
    const spots = pack(pieces, ground.copy(), apart, way);
    if (covered(spots) > covered(best)) best = spots;
    if (best.length === pieces.length) return best;
  }
  const { width, height } = ground.taken;
  const free = width * height - ground.taken.count();
  if (covered(pieces.map((piece) => ({ piece }))) > NEARLY * free) return best;
  for (let i = 1; i < TRIES; i++) {
    const spots = pack(reordered(pieces, i), ground.copy(), apart, snugly, true);
    if (spots.length === pieces.length) return spots;
  }
  return best;
}

/** Still the larger ones rather first, in an order that the number alone decides. */
function reordered(pieces: readonly Piece[], number: number): Piece[] {
  const worth = new Map(
    pieces.map((piece, i) => [piece, piece.area * (1 + 0.3 * Math.sin(78.233 * (i + 1) * number))]),
  );
  return [...pieces].sort((a, b) => (worth.get(b) as number) - (worth.get(a) as number));
}

/**
 * The spots moved together to where the plate has room for them nearest its middle. Told how far parts
 * are `apart`, they leave room for another one beside them, if there is any.
 */
function centred(spots: readonly Spot[], plate: Plate, apart?: number): Laid[] | undefined {
  if (spots.length === 0) return [];
  const x0 = Math.min(...spots.map(({ x }) => x));
  const y0 = Math.min(...spots.map(({ y }) => y));
  const x1 = Math.max(...spots.map(({ x, stance }) => x + stance.shadow.cells.width));
  const y1 = Math.max(...spots.map(({ y, stance }) => y + stance.shadow.cells.height));
  const group = new Bitmap(x1 - x0, y1 - y0);
  for (const { stance, x, y } of spots) group.add(stance.shadow.cells, x - x0, y - y0);
  // In mm, as the last cells are only partly covered.
  const width = Math.max(...spots.map(({ x, stance }) => (x - x0) * CELL + stance.shadow.width));
  const depth = Math.max(...spots.map(({ y, stance }) => (y - y0) * CELL + stance.shadow.depth));
  const narrowest = Math.min(
    ...spots.map(({ stance: { shadow } }) => Math.min(shadow.width, shadow.depth)),
  );
  const beside = (free: number) => {
    const needed = apart === undefined ? 0 : narrowest + apart + CELL;
    return free >= needed ? Math.min(free / 2, free - needed) : free / 2;
  };
  const place = nearest(
    plate.ground,
    { slabs: slabsOf(group), width: group.width, height: group.height },
    beside(plate.width - 2 * plate.edge - width) / CELL,
    beside(plate.depth - 2 * plate.edge - depth) / CELL,
  );
  return (
    place &&
    spots.map(({ piece, stance, x, y }) => ({
      piece,
      stance,
      x: plate.edge + (x - x0 + place.x) * CELL,
      y: plate.edge + (y - y0 + place.y) * CELL,
    }))
  );
}
