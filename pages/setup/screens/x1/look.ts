import { type Box, X } from "../frame";

export const RAIL = { width: 44, height: X.height };

/** A page's title line, right of the rail. */
export const TITLE = { x: RAIL.width, width: X.width - RAIL.width, height: 34, size: 13 };

export const PAGER: Box = { x: 368, y: 38, width: 28, height: 180 };

/** The letters of the rows. */
export const SIZE = 11;

/** The rounded boxes that hold rows of 30 units; the first begins under the title line. */
export const group = (y: number, rows: number): Box & { rx: number } => ({
  x: RAIL.width + 10,
  y,
  width: 308,
  height: 30 * rows,
  rx: 7,
});

export const FIRST_GROUP = 38;
export const GROUP_GAP = 6;

export const rowIn = ({ x, y, width }: Box, index: number): Box => ({
  x,
  y: y + 30 * index,
  width,
  height: 30,
});
