export interface BarPart {
  label: string;
  color: string;
  value: number;
  /** What is said of it under the pointer. */
  reading: string;
}

export interface BarRow {
  label: string;
  /** Stands at the row's end. */
  total?: string | undefined;
  parts: readonly BarPart[];
}

/** Every bar is as long as the track, or as long as its sum is beside the greatest. */
export type BarMode = "share" | "count";

const sumOf = ({ parts }: BarRow) => parts.reduce((sum, { value }) => sum + value, 0);

/** How much of the track each row's bar takes, from 0 to 1. */
export function spansOf(rows: readonly BarRow[], mode: BarMode): number[] {
  const sums = rows.map(sumOf);
  const longest = Math.max(0, ...sums);
  return sums.map((sum) => (mode === "share" || longest === 0 ? 1 : sum / longest));
}
