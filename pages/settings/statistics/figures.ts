import type { PrinterStats, TimeSplit } from "../../../protocol";

export const TIME_KINDS = [
  "printing",
  "paused",
  "waiting",
  "ready",
  "offline",
  "unrecorded",
] as const;
export type TimeKind = (typeof TIME_KINDS)[number];
/** Milliseconds spent in each way. */
type Times = Record<TimeKind, number>;

export function splitOf(time: TimeSplit | undefined): Times {
  return {
    printing: Number(time?.printingMs ?? 0),
    paused: Number(time?.pausedMs ?? 0),
    waiting: Number(time?.waitingMs ?? 0),
    ready: Number(time?.readyMs ?? 0),
    offline: Number(time?.offlineMs ?? 0),
    unrecorded: Number(time?.unrecordedMs ?? 0),
  };
}

const timeOf = ({ time }: PrinterStats): Times => splitOf(time);

/** Time of which nobody knows how it was spent is no part of it. */
export const recordedOf = ({ printing, paused, waiting, ready, offline }: Times): number =>
  printing + paused + waiting + ready + offline;

export const sumOf = (numbers: readonly number[]): number =>
  numbers.reduce((sum, number) => sum + number, 0);

/** Null where there is nothing to take it of, which is not the same as 0. */
export const ratio = (part: number, whole: number): number | null =>
  whole === 0 ? null : part / whole;

const mean = (numbers: readonly number[]) => ratio(sumOf(numbers), numbers.length);

export function median(numbers: readonly number[]): number | null {
  // Sorted as numbers, which takes a fraction of the time that comparing them takes.
  const sorted = Float64Array.from(numbers).sort();
  const middle = sorted.length / 2;
  return mean([...sorted.subarray(Math.ceil(middle) - 1, Math.floor(middle) + 1)]);
}

const greatest = (numbers: readonly number[]) =>
  numbers.length === 0 ? null : numbers.reduce((a, b) => Math.max(a, b));

export type Totals = ReturnType<typeof totals>;

/** All that these printers did, told as if they were one: each print counts once, whoever made it. */
export function totals(printers: readonly PrinterStats[]) {
  const sum = (of: (printer: PrinterStats) => number) => sumOf(printers.map(of));
  const times = printers.map(timeOf);
  const time = Object.fromEntries(
    TIME_KINDS.map((kind) => [kind, sumOf(times.map((one) => one[kind]))]),
  ) as Times;
  const recorded = recordedOf(time);
  const finished = sum((one) => one.finished);
  const failed = sum((one) => one.failed);
  const canceled = sum((one) => one.canceled);
  const ended = finished + failed + canceled;
  const lengths = printers.flatMap((one) => one.finishedSeconds);
  return {
    time,
    recorded,
    finished,
    failed,
    canceled,
    ended,
    success: ratio(finished, ended),
    averageSeconds: mean(lengths),
    // Of tens of thousands of prints and waits, which few who ask for totals tell.
    get longestSeconds() {
      return greatest(lengths);
    },
    get plateWaitMs() {
      return median(printers.flatMap((one) => one.plateWaitsMs.map(Number)));
    },
    get queueWaitMs() {
      return mean(printers.flatMap((one) => one.queueWaitsMs.map(Number)));
    },
    grams: sum((one) => sumOf(one.filament.map(({ grams }) => grams))),
    signal: ratio(
      sum((one) => Number(one.signalDbmSum)),
      sum((one) => one.signalReadings),
    ),
    busy: ratio(time.printing, recorded) ?? 0,
  };
}

interface PrinterGroup {
  name: string;
  printers: readonly PrinterStats[];
}

/** All printers together, where there are several, and each by itself. */
export function groups(printers: readonly PrinterStats[]): PrinterGroup[] {
  const each = printers.map((one) => ({ name: one.printerName, printers: [one] }));
  return printers.length > 1 ? [{ name: "All printers", printers }, ...each] : each;
}
