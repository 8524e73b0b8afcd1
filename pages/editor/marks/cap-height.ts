// A mark is as large as its capital letters are high, in mm.

/** The size of a mark that nobody has sized. */
export const USUAL_CAP = 3.5;
export const MIN_CAP = 2;
export const MAX_CAP = 15;

/** The most text marks on one part. */
export const MAX_TEXT_MARKS = 8;

/** To the nearest tenth. */
export const tenth = (cap: number) => Math.round(cap * 10) / 10;

/** A typed size; none for what is no size that a mark may have. */
export function parseCap(text: string): number | undefined {
  const typed = text.trim().replace(",", ".");
  const cap = typed === "" ? Number.NaN : Number(typed);
  return cap >= MIN_CAP && cap <= MAX_CAP ? tenth(cap) : undefined;
}
