import type { ChartColumn } from "./over-time";

/** Pixels above and below the plot, and at its left for the scale. */
export const PAD = 6;
export const GUTTER = 40;

/** Where things stand in a plot, in pixels. */
export interface Frame {
  /** The room that a column has. */
  slot: number;
  base: number;
  left: (column: number) => number;
  middle: (column: number) => number;
  /** How high a part of the scale reaches, from 0 to 1. */
  y: (part: number) => number;
}

export function frameOf(width: number, height: number, columns: number): Frame {
  const slot = columns === 0 ? 0 : Math.max(0, (width - GUTTER) / columns);
  const left = (column: number) => GUTTER + slot * column;
  return {
    slot,
    base: height - PAD,
    left,
    middle: (column) => left(column + 0.5),
    y: (part) => PAD + (height - 2 * PAD) * (1 - Math.min(1, Math.max(0, part))),
  };
}

/** The round number that a scale reaches up to. */
export function niceMax(value: number): number {
  if (!(value > 0) || !Number.isFinite(value)) return 1;
  const power = 10 ** Math.floor(Math.log10(value));
  // What a sum of fractions is off by takes no greater step.
  const least = value * (1 - 1e-9);
  return power * ([1, 2, 2.5, 5].find((step) => step * power >= least) ?? 10);
}

const ALL_NAMED = 7;
const MOST_NAMED = 5;

/** Which columns are named under the chart: the last always, the others as far apart as it takes. */
export function namedColumns(columns: readonly ChartColumn[]): number[] {
  const named = [...columns.keys()].filter((index) => columns[index]?.axis);
  if (named.length <= ALL_NAMED) return named;
  const step = Math.ceil(named.length / MOST_NAMED);
  return named.filter((_, index) => (named.length - 1 - index) % step === 0);
}

/** To a tenth of a pixel: a path need not be told better. */
export const tenth = (pixels: number): number => Math.round(pixels * 10) / 10;
