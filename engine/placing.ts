import type { Bitmap } from "./bitmap";
import type { Spot, Way } from "./pack";
import type { Stance } from "./stance";
import type { Ground } from "./taken-cells";

/** So many rows are looked at together: most pieces find their place in the first with any room. */
const BAND = 32;

/** What the pieces laid so far reach to. */
interface Reach {
  x: number;
  y: number;
}

/** In rows from the front. */
export const inRows = cornered((x, y) => y * 1e4 + x);

/** So that the group grows no more than it must. */
export const inGroup = cornered(
  (x, y, reach) => Math.max(x, reach.x) * Math.max(y, reach.y) * 1e3 + x + y,
);

/** Where the place's far corner costs least; it costs the more, the further back or right it lies. */
function cornered(cost: (x: number, y: number, reach: Reach) => number): Way {
  return (ground) => {
    const reach = { x: 0, y: 0 };
    /** The first row that may have room, which later pieces only move back. */
    const open = new Map<Stance, number>();
    return (piece) => {
      let found: Spot | undefined;
      let least = Number.POSITIVE_INFINITY;
      for (const stance of piece.stances) {
        const { width, height } = stance.shadow.cells;
        const across = ground.taken.width - width;
        const end = across < 0 ? 0 : ground.taken.height - height + 1;
        let first = open.get(stance) ?? 0;
        let any = false;
        for (let from = first; from < end; from += BAND) {
          if (cost(width, from + height, reach) >= least) break;
          const closed = ground.closed(stance.slabs, from, Math.min(BAND, end - from), across);
          for (let row = 0; row < closed.height; row++) {
            const x = firstFree(closed, row, across);
            if (x < 0) continue;
            if (!any) first = from + row;
            any = true;
            const costs = cost(x + width, from + row + height, reach);
            if (costs >= least) continue;
            least = costs;
            found = { piece, stance, x, y: from + row };
          }
          if (!any) first = from + BAND;
        }
        open.set(stance, first);
      }
      if (found) {
        const { cells } = found.stance.shadow;
        reach.x = Math.max(reach.x, found.x + cells.width);
        reach.y = Math.max(reach.y, found.y + cells.height);
      }
      return found;
    };
  };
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

/** What a cell further from the corner costs, in cells of free ground. */
const AWAY = 1;

/** Where the piece and the room around it take least of what is free. */
export const snugly: Way = (ground, apart) => {
  const full = new Set<Stance>();
  const closedFor = remembering(ground);
  return (piece) => {
    let found: Spot | undefined;
    let least = Number.POSITIVE_INFINITY;
    for (const stance of piece.stances) {
      const { width, height } = stance.shadow.cells;
      const across = ground.taken.width - width;
      const rows = ground.taken.height - height + 1;
      if (full.has(stance) || across < 0 || rows <= 0) continue;
      const { cells, margin } = stance.grown(apart);
      const nooks = nooksOf(closedFor(stance, rows, across), across);
      if (nooks.length === 0) full.add(stance);
      for (const [x, y] of nooks) {
        const costs = ground.taken.adding(cells, x - margin, y - margin) + AWAY * (x + y);
        if (costs >= least) continue;
        least = costs;
        found = { piece, stance, x, y };
      }
    }
    if (found) closedFor.took(found, apart);
    return found;
  };
};

/** Where stances cannot stand on a ground, looked at again only in the rows that pieces took since. */
function remembering(ground: Ground) {
  const known = new Map<Stance, { closed: Bitmap; seen: number }>();
  const taken: { from: number; to: number }[] = [];
  const closedFor = (stance: Stance, rows: number, across: number): Bitmap => {
    const told = known.get(stance);
    const since = told && changedRows(taken.slice(told.seen), stance.shadow.cells.height, rows);
    let closed = told?.closed;
    if (!closed || !since) closed = ground.closed(stance.slabs, 0, rows, across);
    for (const { from, to } of since ?? []) {
      closed.put(ground.closed(stance.slabs, from, to - from, across), from);
    }
    known.set(stance, { closed, seen: taken.length });
    return closed;
  };
  closedFor.took = ({ stance, y }: Spot, apart: number) => {
    const { cells, margin } = stance.grown(apart);
    taken.push({ from: y - margin, to: y - margin + cells.height });
  };
  return closedFor;
}

/** From which rows a shape reaches those taken; none when that is as good as all. */
function changedRows(
  taken: readonly { from: number; to: number }[],
  height: number,
  rows: number,
): { from: number; to: number }[] | undefined {
  const changed = taken
    .map(({ from, to }) => ({ from: Math.max(0, from - height + 1), to: Math.min(rows, to) }))
    .filter(({ from, to }) => to > from);
  return changed.reduce((sum, { from, to }) => sum + to - from, 0) < rows ? changed : undefined;
}

/**
 * The free cells of rows up to `last` that end free ground both sideways and up or down. The last
 * words of rows reach beyond the ground, which is not free there.
 */
function nooksOf(closed: Bitmap, last: number): [x: number, y: number][] {
  const { bits, across, height } = closed;
  const nooks: [number, number][] = [];
  for (let y = 0; y < height; y++) {
    closed.fill(y, last + 1, 32 * across);
    for (let i = 0, at = y * across; i < across; i++, at++) {
      const word = bits[at] as number;
      const left = (word << 1) | (i > 0 ? (bits[at - 1] as number) >>> 31 : 1);
      const right = (word >>> 1) | (i + 1 < across ? (bits[at + 1] as number) << 31 : 1 << 31);
      const before = y > 0 ? (bits[at - across] as number) : -1;
      const behind = y + 1 < height ? (bits[at + across] as number) : -1;
      let free = ~word & (left | right) & (before | behind);
      for (; free !== 0; free &= free - 1) nooks.push([32 * i + 31 - Math.clz32(free & -free), y]);
    }
  }
  return nooks;
}
