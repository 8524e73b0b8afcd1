import type { Box } from "./band";
import type { Group } from "./order";
import type { SizeName, ViewName } from "./views";

/** How large an item is drawn in a view, and how far the view's sides are from the edge, in pixels. */
interface Measures {
  /** The least width of an item; 0 for one that takes the whole line. */
  width: number;
  height: number;
  side: number;
}

/** A list's picture and line, by the browser's size. */
export const MARKS: Record<SizeName, { mark: number; row: number; tile: number }> = {
  small: { mark: 16, row: 28, tile: 56 },
  medium: { mark: 32, row: 44, tile: 88 },
  large: { mark: 48, row: 64, tile: 136 },
};

const TREE_ROW = 28;
/** What a tile is wider than its picture, and what its name and caption take under it. */
const TILE_SIDES = 32;
const TILE_WORDS = 72;
const SIDE = 8;

const HEADING = 32;
/** Between two groups of which the second has no heading. */
const GAP = 12;

export function measures(view: ViewName, size: SizeName): Measures {
  const { row, tile } = MARKS[size];
  if (view === "icons") return { width: tile + TILE_SIDES, height: tile + TILE_WORDS, side: SIDE };
  return { width: 0, height: view === "tree" ? TREE_ROW : row, side: SIDE };
}

/** Where everything stands, so that only what can be seen need be drawn. */
interface Layout {
  /** In the order in which the items are drawn. */
  boxes: Box[];
  headings: { title: string; y: number }[];
  height: number;
}

export function layOut(
  groups: readonly Group[],
  room: number,
  { width, height, side }: Measures,
): Layout {
  const inner = Math.max(room - 2 * side, width, 1);
  const columns = width > 0 ? Math.floor(inner / width) : 1;
  const w = inner / columns;
  const boxes: Box[] = [];
  const headings: Layout["headings"] = [];
  let y = side;
  for (const [index, { title, items }] of groups.entries()) {
    if (title) headings.push({ title, y });
    if (title) y += HEADING;
    else if (index > 0) y += GAP;
    for (const [place, { id }] of items.entries()) {
      const line = Math.floor(place / columns);
      boxes.push({ id, x: side + (place % columns) * w, y: y + line * height, w, h: height });
    }
    y += Math.ceil(items.length / columns) * height;
  }
  return { boxes, headings, height: y + side };
}

/** The places of the items that reach into a stretch, from the first up to the one after the last. */
export function between(boxes: readonly Box[], top: number, bottom: number): [number, number] {
  return [firstAfter(boxes, top), firstAfter(boxes, bottom, 0)];
}

/** The first item that ends below a height or, without its own height, begins there. */
function firstAfter(boxes: readonly Box[], y: number, own = boxes[0]?.h ?? 0): number {
  let [from, to] = [0, boxes.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((boxes[middle]?.y ?? 0) + own > y) to = middle;
    else from = middle + 1;
  }
  return from;
}

/**
 * How many places away the item right above or below another is. Where a line is too short for one
 * to stand there, its last counts.
 */
export function lineStep(boxes: readonly Box[], from: number, down: boolean): number {
  const own = boxes[from];
  const step = down ? 1 : -1;
  let to = from;
  while (own && boxes[to]?.y === own.y) to += step;
  const line = boxes[to];
  // Beyond either end there is nothing to step on.
  if (!own || !line) return boxes.length;
  while (boxes[to + step]?.y === line.y && isBeyond(boxes[to], own, down)) to += step;
  return Math.abs(to - from);
}

const isBeyond = (box: Box | undefined, own: Box, down: boolean) =>
  box !== undefined && (down ? box.x < own.x : box.x > own.x);
