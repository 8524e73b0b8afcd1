/*
 * Turns material uses into pie slices: the first five as they come, the remainder summed into one.
 * The input must already be sorted heaviest first, as nothing is sorted here.
 */
import { weight } from "./figure-words";
import { sumOf } from "./figures";
import type { PieSlice } from "./ring";
import type { MaterialUse } from "./tallies";

const SHOWN = 5;

/** The heaviest materials, and one slice for what is left. */
export function materialSlices(uses: readonly MaterialUse[]): {
  slices: PieSlice[];
  rest: boolean;
} {
  const slice = (label: string, value: number) => ({ label, value, detail: weight(value) });
  const slices = uses.slice(0, SHOWN).map(({ material, grams }) => slice(material, grams));
  const others = sumOf(uses.slice(SHOWN).map(({ grams }) => grams));
  // Leftovers that weigh nothing get no slice.
  const rest = others > 0;
  return { slices: rest ? [...slices, slice("Other", others)] : slices, rest };
}
