import { duration, plural } from "../../data/formats";
import { NONE, share } from "./figure-words";
import type { Totals } from "./figures";
import type { Stretch } from "./over-time";
import { type Frame, tenth } from "./plot";
import type { TipRow } from "./pointer-tip";

type Shares = readonly (number | null)[];

/** Pixels of the smallest and of the greatest dot's radius. */
export const DOT = 2;
const BIGGEST_DOT = 4.5;

/** The columns that follow on one another with a value each. */
function runs(values: Shares): number[][] {
  const found: number[][] = [];
  for (const [column, value] of values.entries()) {
    if (value === null || !Number.isFinite(value)) continue;
    const run = found.at(-1);
    if (run && run.at(-1) === column - 1) run.push(column);
    else found.push([column]);
  }
  return found;
}

const point = (column: number, values: Shares, { middle, y }: Frame) =>
  `${tenth(middle(column))} ${tenth(y(values[column] ?? 0))}`;

/** A line through each run. One value alone is a line of no length, whose round ends are a dot. */
export function linePath(values: Shares, frame: Frame): string {
  return runs(values)
    .map((run) => (run.length === 1 ? [...run, ...run] : run))
    .map((run) => `M${run.map((column) => point(column, values, frame)).join("L")}`)
    .join("");
}

/** What lies between each run's line and the base. */
export function areaPath(values: Shares, frame: Frame): string {
  const foot = (column = 0) => `${tenth(frame.middle(column))} ${tenth(frame.base)}`;
  return runs(values)
    .filter((run) => run.length > 1)
    .map((run) => {
      const line = run.map((column) => point(column, values, frame)).join("L");
      return `M${line}L${foot(run.at(-1))}L${foot(run[0])}z`;
    })
    .join("");
}

/** How big each column's dot is: its area grows with what the value stands for. */
export function dotSizes(weights: readonly number[]): number[] {
  const heaviest = weights.reduce((a, b) => Math.max(a, b), 0);
  return weights.map(
    (weight) => DOT + (BIGGEST_DOT - DOT) * (heaviest === 0 ? 0 : Math.sqrt(weight / heaviest)),
  );
}

export interface Trend {
  name: string;
  /** The share of the whole time. */
  figure: string;
  values: Shares;
  /** How much each value stands for; drawn as the sizes of dots. */
  weights?: readonly number[] | undefined;
  reading: (column: number) => readonly TipRow[];
}

export function successTrend(name: string, all: Totals, stretches: Stretch[]): Trend {
  return {
    name,
    figure: all.ended > 0 ? `${share(all.success)} of ${plural(all.ended, "print")}` : NONE,
    values: stretches.map(({ success }) => success),
    weights: stretches.map(({ ended }) => ended),
    reading(column) {
      const at = stretches[column];
      if (!at?.ended) return [{ value: "No prints ended", name: "" }];
      const counts = [
        { value: String(at.finished), name: "finished" },
        { value: String(at.failed), name: "failed" },
        { value: String(at.canceled), name: "canceled" },
      ];
      return [
        { color: "var(--green)", value: share(at.success), name: "success rate" },
        ...counts.filter(({ value, name }) => value !== "0" || name === "finished"),
      ];
    },
  };
}

export function busyTrend(name: string, all: Totals, stretches: Stretch[]): Trend {
  return {
    name,
    figure: all.recorded > 0 ? share(all.busy) : NONE,
    values: stretches.map(({ busy }) => busy),
    reading(column) {
      const at = stretches[column];
      if (!at?.recorded) return [{ value: "Nothing recorded", name: "" }];
      const recorded = duration(at.recorded / 1000);
      return [
        { color: "var(--blue)", value: share(at.busy), name: "busy" },
        { value: duration(at.printing / 1000), name: `printing of ${recorded} recorded` },
      ];
    },
  };
}
