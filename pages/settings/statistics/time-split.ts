/*
 * Builds one row of bar parts for each group of printers, with a part for each kind of time.
 * `kindsIn` then reads the finished rows back to find which kinds have any time in them, matching
 * parts to kinds by label.
 */
import type { PrinterStats } from "../../../protocol";
import { duration } from "../../data/formats";
import type { BarRow } from "./bars";
import { share } from "./figure-words";
import { groups, ratio, sumOf, TIME_KINDS, type TimeKind, totals } from "./figures";

/**
 * Labels must differ from one another, since `kindsIn` knows a part only by its label.
 */
const KINDS: Record<TimeKind, { label: string; color: string }> = {
  printing: { label: "Printing", color: "var(--blue)" },
  paused: { label: "Paused", color: "var(--orange)" },
  waiting: {
    label: "Waiting on its plate",
    color: "color-mix(in srgb, var(--orange) 45%, var(--window))",
  },
  ready: { label: "Ready", color: "var(--green)" },
  offline: { label: "Offline", color: "var(--gray)" },
  unrecorded: {
    label: "Not recorded",
    color: "color-mix(in srgb, var(--label) 14%, transparent)",
  },
};

/** How the time of all printers together, and of each, was spent. */
export function timeRows(printers: readonly PrinterStats[]): BarRow[] {
  return groups(printers).map(({ name, printers }) => {
    const { time } = totals(printers);
    // Unrecorded time is part of the whole, so 6 h printing in a day with 12 h unrecorded is a
    // quarter, not half.
    const whole = sumOf(Object.values(time));
    const parts = TIME_KINDS.map((kind) => ({
      ...KINDS[kind],
      value: time[kind],
      reading: `${duration(time[kind] / 1000)} (${share(ratio(time[kind], whole) ?? 0)})`,
    }));
    return { label: name, parts };
  });
}

/** The kinds of time that any of these rows shows. */
export const kindsIn = (rows: readonly BarRow[]) =>
  TIME_KINDS.map((kind) => KINDS[kind]).filter(({ label }) =>
    rows.some(({ parts }) => parts.some((part) => part.label === label && part.value > 0)),
  );
