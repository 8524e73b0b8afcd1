import type { PrinterStats } from "../../../protocol";
import { dateFormat, monthAndDay } from "../../data/formats";
import { ratio, recordedOf, splitOf } from "./figures";

/** The most days that get a column each; a longer time is drawn by weeks. */
const DAILY_POINTS = 45;

const MONDAY = 1;

/** Days that are drawn as one, by their first and last place in the list of days. */
interface Bucket {
  first: number;
  last: number;
}

export interface ChartColumn {
  /** Over what is told of the column. */
  heading: string;
  /** Under the chart, where there is room. */
  axis: string;
}

export function buckets(days: readonly number[]): Bucket[] {
  const daily = days.length <= DAILY_POINTS;
  const found: Bucket[] = [];
  for (const [index, day] of days.entries()) {
    const open = found.at(-1);
    if (!open || daily || new Date(day).getDay() === MONDAY)
      found.push({ first: index, last: index });
    else open.last = index;
  }
  return found;
}

const weekday = dateFormat({
  weekday: "short",
  month: "short",
  day: "numeric",
});

export function columnsOf(
  days: readonly number[],
  buckets: readonly Bucket[] = days.map((_, index) => ({ first: index, last: index })),
): ChartColumn[] {
  return buckets.map(({ first, last }) => {
    const axis = monthAndDay.format(days[first]);
    const heading =
      first === last ? weekday.format(days[first]) : `${axis} to ${monthAndDay.format(days[last])}`;
    return { heading, axis };
  });
}

export type Stretch = ReturnType<typeof stretch>;

/** What these printers did in each bucket. */
export const overTime = (printers: readonly PrinterStats[], buckets: readonly Bucket[]) =>
  buckets.map((bucket) => stretch(printers, bucket));

function stretch(printers: readonly PrinterStats[], { first, last }: Bucket) {
  const sum = { printing: 0, recorded: 0, finished: 0, failed: 0, canceled: 0 };
  for (const { timeByDay, outcomesByDay } of printers) {
    for (let day = first; day <= last; day++) {
      const time = splitOf(timeByDay[day]);
      sum.printing += time.printing;
      sum.recorded += recordedOf(time);
      const outcomes = outcomesByDay[day];
      sum.finished += outcomes?.finished ?? 0;
      sum.failed += outcomes?.failed ?? 0;
      sum.canceled += outcomes?.canceled ?? 0;
    }
  }
  const ended = sum.finished + sum.failed + sum.canceled;
  return {
    ...sum,
    ended,
    busy: ratio(sum.printing, sum.recorded),
    success: ratio(sum.finished, ended),
  };
}
