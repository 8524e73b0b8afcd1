import { type Modifiers, nearest, none, type Order, type Picks } from "./picks";

/** Where an item stands in what the browser shows, in pixels from its top left. */
export interface Box {
  id: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

/** A rubber band, from the corner where it was begun to the one under the pointer. */
export interface Band {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** Whether the items a band touches are picked alone, beside others, or each the other way round. */
export type Mode = "pick" | "add" | "flip";

export interface Swept {
  hit: string[];
  /** The one touched nearest to where the band was begun. */
  from?: string | undefined;
  /** The one touched nearest to the pointer. */
  to?: string | undefined;
}

export function how({ command, shift }: Modifiers): Mode {
  if (command) return "flip";
  return shift ? "add" : "pick";
}

/** Tells what shows as picked while a band is drawn. */
export function banded(
  before: ReadonlySet<string>,
  hit: readonly string[],
  mode: Mode,
): (id: string) => boolean {
  const touched = new Set(hit);
  if (mode === "pick") return (id) => touched.has(id);
  if (mode === "add") return (id) => before.has(id) || touched.has(id);
  return (id) => before.has(id) !== touched.has(id);
}

/** The squared distance from a point to a box; 0 inside it. */
function far({ x, y, w, h }: Box, atX: number, atY: number): number {
  const dx = Math.max(x - atX, 0, atX - (x + w));
  const dy = Math.max(y - atY, 0, atY - (y + h));
  return dx * dx + dy * dy;
}

export function swept(boxes: readonly Box[], { x0, y0, x1, y1 }: Band): Swept {
  const [left, right] = [Math.min(x0, x1), Math.max(x0, x1)];
  const [top, bottom] = [Math.min(y0, y1), Math.max(y0, y1)];
  const hit = boxes.filter(
    ({ x, y, w, h }) => x <= right && x + w >= left && y <= bottom && y + h >= top,
  );
  const nearestTo = (x: number, y: number) => {
    let best: Box | undefined;
    for (const box of hit) if (!best || far(box, x, y) < far(best, x, y)) best = box;
    return best?.id;
  };
  return { hit: hit.map(({ id }) => id), from: nearestTo(x0, y0), to: nearestTo(x1, y1) };
}

/** The picks once a band was let go. */
export function band(picks: Picks, { hit, from, to }: Swept, mode: Mode, order: Order): Picks {
  if (to === undefined) return mode === "pick" ? none : picks;
  const shows = banded(picks.picked, hit, mode);
  const picked = new Set([...picks.picked, ...hit].filter(shows));
  const focus = [to, picks.focus].find((id) => id !== undefined && picked.has(id));
  return { picked, focus: focus ?? nearest(picked, to, order), anchor: from };
}
