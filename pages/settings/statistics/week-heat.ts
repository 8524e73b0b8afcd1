import { duration } from "../../data/formats";
import type { TipRow } from "./pointer-tip";
import { WEEKDAYS } from "./tallies";

/** Pixels at the left for the weekdays, of a cell's height, and between cells. */
export const LABELS = 36;
export const CELL_H = 16;
export const GAP = 2;
const NARROWEST = 4;

/** Strengths that the scale under the grid shows, in percent. */
export const RAMP = [14, 33, 57, 78, 100];

export const cellWidth = (width: number): number => Math.max(NARROWEST, (width - LABELS) / 24);

export const shadeOf = (strength: number): string =>
  `color-mix(in srgb, var(--chart-1) ${strength}%, transparent)`;

/** How strongly a cell is drawn beside the busiest one. */
export function cellColor(time: number, peak: number): string {
  if (!(time > 0 && peak > 0)) return "var(--fill-strong)";
  return shadeOf(Math.round(14 + 86 * Math.sqrt(time / peak)));
}

export const hourWords = (hour: number): string => `${hour % 12 || 12} ${hour < 12 ? "am" : "pm"}`;

export function cellTold(
  grid: readonly (readonly number[])[],
  day: number,
  hour: number,
): { heading: string; rows: TipRow[] } {
  const time = grid[day]?.[hour] ?? 0;
  return {
    heading: `${WEEKDAYS[day]}, ${hourWords(hour)}`,
    rows: [{ value: time > 0 ? duration(time / 1000) : "Nothing", name: "printing" }],
  };
}
