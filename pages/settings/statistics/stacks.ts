import { duration } from "../../data/formats";
import { sumOf } from "./figures";
import type { Frame } from "./plot";
import { niceMax, tenth } from "./plot";
import type { TipRow } from "./pointer-tip";

export interface ChartSeries {
  label: string;
  color: string;
  /** One for each column. */
  values: readonly number[];
}

/** How much of its colour each further series keeps that shares it with others; the rest is that of text. */
const SHADE = 0.65;

/** Series that share a colour are told apart by its shade, as those of many printers are. */
export function shaded(series: readonly ChartSeries[]): ChartSeries[] {
  const seen = new Map<string, number>();
  return series.map((one) => {
    const before = seen.get(one.color) ?? 0;
    seen.set(one.color, before + 1);
    if (before === 0) return one;
    const kept = Math.round(100 * SHADE ** before);
    return { ...one, color: `color-mix(in oklab, ${one.color} ${kept}%, var(--label))` };
  });
}

/** Pixels between stacked segments, of the widest column, and of its round corners. */
const GAP = 2;
const THICKEST = 24;
const ROUND = 4;
/** No column is narrower, and no segment lower. */
const LEAST = 1.5;

export const totalOf = (series: readonly ChartSeries[], column: number): number =>
  sumOf(series.map(({ values }) => values[column] ?? 0));

/** What the scale reaches up to; a whole one so that its middle is whole as well. */
export function topOf(totals: readonly number[], integer: boolean): number {
  const greatest = totals.reduce((a, b) => Math.max(a, b), 0);
  return integer ? Math.max(2, 2 * Math.ceil(greatest / 2)) : niceMax(greatest);
}

/** What each series draws: one path, however many columns there are. */
export function stackPaths(
  series: readonly ChartSeries[],
  columns: number,
  top: number,
  { slot, left, y }: Frame,
): string[] {
  const paths = series.map(() => "");
  const wide = Math.max(LEAST, Math.min(THICKEST, 0.7 * slot));
  for (let column = 0; column < columns; column++) {
    const x = left(column) + (slot - wide) / 2;
    const drawn = [...series.keys()].filter((one) => valueAt(series, one, column) > 0);
    let sum = 0;
    for (const [place, one] of drawn.entries()) {
      const foot = y(sum / top) - (place > 0 ? GAP : 0);
      sum += valueAt(series, one, column);
      const high = Math.max(LEAST, foot - y(sum / top));
      const round = place === drawn.length - 1 ? Math.min(ROUND, wide / 2, high) : 0;
      paths[one] += segment(x, foot, wide, high, round);
    }
  }
  return paths;
}

const valueAt = (series: readonly ChartSeries[], one: number, column: number) =>
  series[one]?.values[column] ?? 0;

function segment(x: number, foot: number, wide: number, high: number, round: number): string {
  const [w, h, k] = [wide, high, round].map(tenth) as [number, number, number];
  const start = `M${tenth(x)} ${tenth(foot)}`;
  if (k === 0) return `${start}v${-h}h${w}v${h}z`;
  const corner = `a${k} ${k} 0 0 1 ${k}`;
  return `${start}v${tenth(k - h)}${corner} ${-k}h${tenth(w - 2 * k)}${corner} ${k}v${tenth(h - k)}z`;
}

/** What is told of a column: its segments from the top down, and their sum where there are several. */
export function stackRows(
  series: readonly ChartSeries[],
  column: number,
  reading: (value: number) => string,
): TipRow[] {
  const rows = series
    .map(({ label, color, values }) => ({ name: label, color, value: values[column] ?? 0 }))
    .filter(({ value }) => value > 0)
    .map((row) => ({ ...row, value: reading(row.value) }))
    .reverse();
  if (rows.length === 0) return [{ value: reading(0), name: "none" }];
  const total = { value: reading(totalOf(series, column)), name: "in all" };
  return rows.length > 1 ? [...rows, total] : rows;
}

const HOUR_S = 3600;

export const hoursTick = (hours: number): string => `${tenth(hours)} h`;
export const hoursReading = (hours: number): string => duration(hours * HOUR_S);
