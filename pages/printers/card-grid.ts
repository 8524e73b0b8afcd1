import type { Printer } from "../../protocol";

/** From this width on, four cards fit side by side. */
const WIDE = 1100;

/** How many cards stand in a row of a grid that is `width` pixels wide. */
export function columns(count: number, width: number): number {
  return Math.max(1, Math.min(count, width >= WIDE ? 4 : 2));
}

/** What stands above and below the cards, and about the least that a card is high. */
const BARS = 80;
const CARD = 700;

/** How many rows of cards a window of this height shows, at most, before it is scrolled. */
export const rowsInSight = (height: number) => Math.ceil((height - BARS) / CARD);

/** How many tray lines every card leaves room for, so that cards side by side line up. */
export function trayRows(printers: Printer[]): number {
  const filled = printers.map(({ trays }) => trays.filter(({ material }) => material).length);
  return Math.max(1, ...filled);
}
