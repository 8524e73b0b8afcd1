export interface PieSlice {
  label: string;
  value: number;
  /** Shown in place of the value. */
  detail?: string | undefined;
  /** A second line under the label. */
  sub?: string | undefined;
}

/** Pixels between two arcs, and the least that is drawn of one. */
const GAP = 2;
const LEAST = 0.75;

const COLORS = 5;

const positive = (value: number) => Math.max(0, value);

export const sumOf = (slices: readonly PieSlice[]) =>
  slices.reduce((sum, { value }) => sum + positive(value), 0);

/** The arcs of a ring `size` pixels wide, clockwise from the top, in pixels along its middle. */
export function ringOf(slices: readonly PieSlice[], size: number) {
  const thickness = Math.max(10, Math.round(size * 0.15));
  const radius = (size - thickness) / 2;
  const around = 2 * Math.PI * radius;
  const sum = sumOf(slices);
  const gap = slices.filter(({ value }) => value > 0).length > 1 ? GAP : 0;
  const arcs: { index: number; start: number; length: number }[] = [];
  let start = 0;
  for (const [index, { value }] of slices.entries()) {
    if (!(value > 0)) continue;
    const whole = (value / sum) * around;
    arcs.push({ index, start, length: Math.max(LEAST, whole - gap) });
    start += whole;
  }
  return { thickness, radius, around, arcs };
}

/** How much of all a slice is; nothing for one without a value. */
export function shareWords(value: number, sum: number): string {
  if (!(sum > 0 && value > 0)) return "";
  const percent = (value / sum) * 100;
  return percent < 1 ? "<1%" : `${Math.round(percent)}%`;
}

/** The colour of a slice; with `rest`, the last one stands for all others and is grey. */
export function sliceColor(index: number, count: number, rest: boolean): string {
  return rest && index === count - 1 ? "var(--chart-rest)" : `var(--chart-${(index % COLORS) + 1})`;
}
