/** The most cards; the others are counted. */
export const SHOWN = 3;
/** In pixels, as all here. */
export const CARD = 56;
export const MORE = 20;
export const GAP = 8;

/** How far down the popped-out notifications reach, with the gap under them. */
export function popOutsHeight(popping: number): number {
  return Math.min(popping, SHOWN) * (CARD + GAP) + (popping > SHOWN ? MORE + GAP : 0);
}
