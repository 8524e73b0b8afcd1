import { grouped } from "./grouped";
import { apartOn, colorsOf, layOn, type Share, type Site } from "./lay-on-one";
import type { Piece } from "./pack";
import { TOWER } from "./tower";

/**
 * The ways tried, the tidiest first: how much of the ground is left to the largest parts as they lay,
 * since others fill the gaps between them, and how full plates may be compared with then.
 */
const TRIES: readonly (readonly [kept: number, filled: number])[] = [
  [0, 1],
  [0, 0.94],
  [0, 0.88],
  [0.5, 1],
  [0.75, 1],
];

/** What a plate is to take, and for how much more it has room, in cells. */
interface Load {
  site: Site;
  room: number;
  pieces: Piece[];
}

/**
 * The same pieces on the same plates as they were laid, but those of a colour together, and in it
 * the copies of a part, as far as there is room for them.
 */
export function together(pieces: readonly Piece[], mixed: readonly Share[]): Share[] | undefined {
  const alone = mixed.filter(({ alone }) => alone);
  const there = new Set(alone.flatMap(({ laid }) => laid).map(({ piece }) => piece));
  let left = pieces.filter((piece) => !there.has(piece));
  const shares = [...alone];
  const empty: Share[] = [];
  for (const share of mixed) {
    if (share.alone) continue;
    if (share.site.standing.length === 0) {
      empty.push(share);
      continue;
    }
    const colors = colorsOf(share.site.standing);
    const more = layOn(
      share.site,
      left.filter(({ color }) => colors.has(color)),
    );
    left = without(left, more);
    if (more.laid.length > 0) shares.push(more);
  }
  if (left.length === 0 || empty.length === 0) return left.length === 0 ? shares : undefined;
  const size = sizeOn(empty[0]?.site as Site);
  for (const [kept, filled] of TRIES) {
    const loads = loadsOf(empty, size, kept, filled);
    const there = new Set(loads.flatMap(({ pieces }) => pieces));
    const free = left.filter((piece) => !there.has(piece));
    const laid = layLoads(shareOut(free, loads, size));
    if (laid) return [...shares, ...laid];
  }
  return undefined;
}

/** The plates with the largest parts that lay there, until those make up so much of all. */
function loadsOf(
  shares: readonly Share[],
  size: (piece: Piece) => number,
  kept: number,
  filled: number,
): Load[] {
  const took = shares.map(({ laid }) => laid.reduce((sum, { piece }) => sum + size(piece), 0));
  const most = Math.max(...took);
  let left = kept * took.reduce((sum, one) => sum + one, 0);
  const there = new Set<Piece>();
  const pieces = shares.flatMap(({ laid }) => laid.map(({ piece }) => piece));
  for (const piece of pieces.sort((a, b) => b.area - a.area)) {
    left -= size(piece);
    if (left < 0) break;
    there.add(piece);
  }
  return shares.map(({ site, laid }) => {
    const pieces = laid.flatMap(({ piece }) => (there.has(piece) ? piece : []));
    const room = filled * most - pieces.reduce((sum, piece) => sum + size(piece), 0);
    return { site, room, pieces };
  });
}

/** What a piece takes of a plate, with its half of the room between it and others. */
function sizeOn({ bed }: Site): (piece: Piece) => number {
  const apart = apartOn(bed);
  return ({ area, stances: [stance] }) => (area + (stance?.grown(apart).cells.count() ?? 0)) / 2;
}

/** The largest groups first, each whole where there is room for it. */
function shareOut(pieces: readonly Piece[], loads: Load[], size: (piece: Piece) => number): Load[] {
  const sizeOf = (group: readonly Piece[]) => group.reduce((sum, piece) => sum + size(piece), 0);
  const largestFirst = (groups: Map<string, Piece[]>) =>
    [...groups.values()].sort((a, b) => sizeOf(b) - sizeOf(a));
  const put = (group: readonly Piece[], load: Load) => {
    load.room -= sizeOf(group) + towerFor(load, group);
    load.pieces.push(...group);
  };
  for (const alike of largestFirst(grouped(pieces, ({ color }) => color))) {
    for (const copies of largestFirst(grouped(alike, ({ kind }) => kind))) {
      const whole = bestFor(copies, sizeOf(copies), loads);
      if (whole) {
        put(copies, whole);
        continue;
      }
      for (const piece of copies) {
        const roomiest = loads.reduce((a, b) => (b.room > a.room ? b : a));
        put([piece], bestFor([piece], size(piece), loads) ?? roomiest);
      }
    }
  }
  return loads;
}

/** Where pieces of the colour are, else nothing, else others; of those where least room is left. */
function bestFor(group: readonly Piece[], size: number, loads: readonly Load[]): Load | undefined {
  const [{ color, kind }] = group as [Piece];
  const rank = ({ pieces }: Load) => {
    if (pieces.some((piece) => piece.kind === kind && piece.color === color)) return 0;
    if (pieces.some((piece) => piece.color === color)) return 1;
    return pieces.length === 0 ? 2 : 3;
  };
  return loads
    .filter((load) => load.room >= size + towerFor(load, group))
    .sort((a, b) => rank(a) - rank(b) || a.room - b.room)[0];
}

/** The room of the prime tower that a plate takes once it has a second colour. */
function towerFor({ pieces }: Load, group: readonly Piece[]): number {
  return colorsOf(pieces).size === 1 && colorsOf(pieces, group).size > 1 ? TOWER : 0;
}

/** The fullest plate first: what has no room there after all goes to the next. */
function layLoads(loads: readonly Load[]): Share[] | undefined {
  const shares: Share[] = [];
  let over: Piece[] = [];
  for (const load of loads.toSorted((a, b) => a.room - b.room)) {
    const pieces = [...load.pieces, ...over];
    const share = layOn(load.site, pieces);
    over = without(pieces, share);
    if (share.laid.length > 0) shares.push(share);
  }
  return over.length === 0 ? shares : undefined;
}

function without(pieces: readonly Piece[], { laid }: Share): Piece[] {
  const there = new Set(laid.map(({ piece }) => piece));
  return pieces.filter((piece) => !there.has(piece));
}
