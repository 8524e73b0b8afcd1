import { type Box, P1 } from "../frame";

/** One of the four tabs down the left edge. */
export const tabAt = (index: number): Box => ({ x: 2, y: 2 + 23 * index, width: 26, height: 22 });

/** One of the four rows right of the tabs. */
export const rowAt = (index: number): Box => ({
  x: 34,
  y: 2 + 23 * index,
  width: P1.width - 42,
  height: 22,
});

export interface LcdRow {
  label: string;
  value?: string;
  /** It leads further. */
  chevron?: boolean;
  /** The value stands in square brackets. */
  boxed?: boolean;
}

/** The letters of the rows. */
export const SIZE = 12.5;
