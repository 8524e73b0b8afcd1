import { Bitmap } from "./bitmap";
import { Ground, slabsOf } from "./ground";
import { nearest } from "./nearest";
import { type Piece, pack, RULES, type Spot } from "./pack";
import type { Plate } from "./plate";
import { CELL, type Stance } from "./stance";

/** A piece where it is to stand, in mm from the plate's corner. */
export interface Laid {
  piece: Piece;
  stance: Stance;
  x: number;
  y: number;
}

export interface Filled {
  laid: Laid[];
  /** What found no room. */
  left: Piece[];
}

/** How much of a square pieces fill at best. */
const DENSEST = 0.95;
/** From one square tried to the next. */
const WIDER = 1.07;

/** Lays as many pieces on a plate as it has room for: together near its middle, if all fit so. */
export function fill(pieces: readonly Piece[], plate: Plate, apart: number): Filled {
  const sorted = [...pieces].sort((a, b) => b.area - a.area);
  const laid = block(sorted, plate, apart) ?? packed(sorted, plate, apart);
  return { laid, left: leftOf(pieces, laid) };
}

export function leftOf(pieces: readonly Piece[], laid: readonly Laid[]): Piece[] {
  const there = new Set(laid.map(({ piece }) => piece));
  return pieces.filter((piece) => !there.has(piece));
}

/** All pieces in the smallest square that takes them, as near the middle as that has room. */
function block(pieces: readonly Piece[], plate: Plate, apart: number): Laid[] | undefined {
  const { width, height } = plate.ground.taken;
  const area = pieces.reduce((sum, { area, stances: [stance] }) => {
    return sum + (area + (stance?.grown(apart).cells.count() ?? 0)) / 2;
  }, 0);
  for (let side = Math.sqrt(area / DENSEST); side < Math.max(width, height); side *= WIDER) {
    const across = Math.min(width, Math.ceil(side));
    const back = Math.min(height, Math.ceil((side * side) / across));
    for (const rule of RULES) {
      const spots = pack(pieces, new Ground(across, back), apart, rule, true);
      if (spots.length < pieces.length) continue;
      const laid = centred(spots, plate);
      if (laid) return laid;
    }
  }
  return undefined;
}

/** What the way of packing that gets most on the plate lays there. */
function packed(pieces: readonly Piece[], plate: Plate, apart: number): Laid[] {
  const area = (spots: Spot[]) => spots.reduce((sum, { piece }) => sum + piece.area, 0);
  const [best = []] = RULES.map((rule) => pack(pieces, plate.ground.copy(), apart, rule)).sort(
    (a, b) => area(b) - area(a),
  );
  return centred(best, plate) ?? [];
}

/** The spots moved together to where the plate has room for them nearest its middle. */
function centred(spots: readonly Spot[], plate: Plate): Laid[] | undefined {
  if (spots.length === 0) return [];
  const x0 = Math.min(...spots.map(({ x }) => x));
  const y0 = Math.min(...spots.map(({ y }) => y));
  const width = Math.max(...spots.map(({ x, stance }) => x * CELL + stance.shadow.width));
  const depth = Math.max(...spots.map(({ y, stance }) => y * CELL + stance.shadow.depth));
  const group = new Bitmap(
    Math.max(...spots.map(({ x, stance }) => x + stance.shadow.cells.width)) - x0,
    Math.max(...spots.map(({ y, stance }) => y + stance.shadow.cells.height)) - y0,
  );
  for (const { stance, x, y } of spots) group.add(stance.shadow.cells, x - x0, y - y0);
  const place = nearest(
    plate.ground,
    { slabs: slabsOf(group), width: group.width, height: group.height },
    ((plate.width - (width - x0 * CELL)) / 2 - plate.edge) / CELL,
    ((plate.depth - (depth - y0 * CELL)) / 2 - plate.edge) / CELL,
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
