import { A, type Box } from "../frame";

/** The title line of every page but the home screen. */
export const TITLE = { width: A.width, height: 44, size: 15, band: true };

/** The letters of the rows. */
export const SIZE = 13.5;

/** The buttons that turn the pages, right of the rows. */
export const PAGER: Box = { x: 266, y: 48, width: 50, height: 188 };

/** A row under the title line, 42 units high. */
export const rowAt = (index: number, width: number): Box => ({
  x: 0,
  y: TITLE.height + 42 * index,
  width,
  height: 42,
});
