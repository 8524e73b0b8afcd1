const INSET = 16;
const GAP = 12;
/** What the words keep, however much the status strip could use. */
const TITLE_MIN = 120;

/**
 * The room for a toolbar's status strip.
 * @param inner the toolbar's width inside its border
 * @param fixed the widths of all its parts except the words and the strip itself
 */
export function statusRoom(inner: number, fixed: readonly number[]): number {
  const parts = fixed.length + 2;
  const taken = fixed.reduce((sum, width) => sum + width, 0);
  return Math.max(0, Math.floor(inner - 2 * INSET - taken - GAP * (parts - 1) - TITLE_MIN));
}
