/** Aims that many share. */
export const FELT = { atMost: 50, why: "a click that waits longer is felt" };
export const FRAME = { atMost: 16, why: "a frame has no more time" };
export const SEEN = { atMost: 100, why: "what takes longer is seen to load" };

/** Something measured, and its aim; without one it only tells how another came about. */
export interface Figure {
  what: string;
  is: number;
  /** What stands after the number. */
  unit: string;
  atMost?: number;
  atLeast?: number;
  /** What would get worse beyond that. */
  why?: string;
}

const digits = (value: number) =>
  Number.isInteger(value) || value >= 100 ? 0 : value < 10 ? 2 : 1;
const told = (value: number, unit: string) => `${value.toFixed(digits(value))} ${unit}`.trim();

/** One line for each figure, with what it is, what it should be and whether it is that, else why it should. */
export function table(figures: Figure[]): string {
  const rows = figures.map(({ what, is, unit, atMost, atLeast, why = "" }) => {
    const aim =
      atMost !== undefined
        ? `${atMost === atLeast ? "" : "at most "}${told(atMost, unit)}`
        : atLeast !== undefined
          ? `at least ${told(atLeast, unit)}`
          : "";
    const met = is <= (atMost ?? is) && is >= (atLeast ?? is);
    return [aim ? (met ? "✓" : "✗") : " ", what, told(is, unit), aim, met ? "" : why];
  });
  const widths = rows.reduce(
    (most, row) => most.map((width, i) => Math.max(width, row[i]?.length ?? 0)),
    [0, 0, 0, 0, 0],
  );
  return rows
    .map((row) =>
      row
        .map((cell, i) => cell.padEnd(widths[i] ?? 0))
        .join("  ")
        .trimEnd(),
    )
    .join("\n");
}
