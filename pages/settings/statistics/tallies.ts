import type { PrinterStats } from "../../../protocol";

const MINUTE = 60;
const HOUR = 3600;

/** Prints by their length: each bin takes those from its seconds up to the next one's. */
export const LENGTH_BINS = [
  { from: 0, label: "Under 30 min", axis: "<30m" },
  { from: 30 * MINUTE, label: "30 min to 1 h", axis: "30m-1h" },
  { from: HOUR, label: "1 to 2 h", axis: "1-2h" },
  { from: 2 * HOUR, label: "2 to 4 h", axis: "2-4h" },
  { from: 4 * HOUR, label: "4 to 8 h", axis: "4-8h" },
  { from: 8 * HOUR, label: "8 to 16 h", axis: "8-16h" },
  { from: 16 * HOUR, label: "Over 16 h", axis: "16h+" },
];

/** How many of these lengths fall in each bin. */
export function lengthBins(seconds: readonly number[]): number[] {
  const counts = LENGTH_BINS.map(() => 0);
  for (const length of seconds) {
    const bin = Math.max(
      0,
      LENGTH_BINS.findLastIndex(({ from }) => from <= length),
    );
    counts[bin] = (counts[bin] ?? 0) + 1;
  }
  return counts;
}

export const WEEKDAYS = [
  "Monday",
  "Tuesday",
  "Wednesday",
  "Thursday",
  "Friday",
  "Saturday",
  "Sunday",
];

/** Milliseconds printed in each hour of each weekday. The server's week begins on Sunday. */
export function weekGrid(printers: readonly PrinterStats[]): number[][] {
  const grid = WEEKDAYS.map(() => new Array<number>(24).fill(0));
  for (const { printingByHour } of printers) {
    for (const [index, time] of printingByHour.entries()) {
      const row = grid[(Math.floor(index / 24) + 6) % 7];
      if (row) row[index % 24] = (row[index % 24] ?? 0) + Number(time);
    }
  }
  return grid;
}

interface ColorUse {
  material: string;
  color: string;
  code: string;
  grams: number;
}

export interface MaterialUse {
  material: string;
  grams: number;
}

/** Adds up the grams of those with one key, the heaviest first. */
function heaviest<Use extends { grams: number }>(uses: readonly Use[], key: (use: Use) => string) {
  const found = new Map<string, Use>();
  for (const use of uses) {
    const known = found.get(key(use));
    found.set(key(use), known ? { ...known, grams: known.grams + use.grams } : use);
  }
  return [...found.values()].sort((a, b) => b.grams - a.grams);
}

export function colorUses(printers: readonly PrinterStats[]): ColorUse[] {
  const uses = printers
    .flatMap(({ filament }) => filament)
    .map(({ material, color, colorCode, grams }) => ({ material, color, code: colorCode, grams }));
  return heaviest(uses, ({ material, color, code }) => JSON.stringify([material, color, code]));
}

export function materialUses(uses: readonly ColorUse[]): MaterialUse[] {
  const materials = uses.map(({ material, grams }) => ({ material: material || "Unknown", grams }));
  return heaviest(materials, ({ material }) => material);
}

interface ErrorRow {
  text: string;
  count: number;
  /** Names of those that reported it. */
  printers: string[];
}

/** What printers reported, the most frequent first. */
export function errorRows(printers: readonly PrinterStats[]): ErrorRow[] {
  const rows = new Map<string, { count: number; printers: Set<string> }>();
  for (const { printerName, errors } of printers) {
    for (const { text, count } of errors) {
      const row = rows.get(text) ?? { count: 0, printers: new Set() };
      row.count += count;
      row.printers.add(printerName);
      rows.set(text, row);
    }
  }
  return [...rows]
    .map(([text, row]) => ({ text, count: row.count, printers: [...row.printers] }))
    .sort((a, b) => b.count - a.count || a.text.localeCompare(b.text));
}
