/*
 * Writes a made-up past into the printers' logs, every line of it through `note`. Each printer
 * gets the same fixed story, pauses and spells offline worked out from its own ended prints, and
 * thirty hourly readings; then the recent prints add lines of their own. Times are counted back
 * from quarn's clock or taken from the prints, so printers and jobs must be in their tables before
 * `seedLog` runs. The standstills cover all ended prints, the lines of each print only the last 45
 * days.
 */
import { JobState } from "../../protocol";
import type { Quarn } from "../quarn";
import { type LineKind, note } from "./log";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

type LogLine = readonly [daysAgo: number, kind: LineKind, text: string, by?: string];

/** What every printer of the shop has been through. */
const TOLD: readonly LogLine[] = [
  [61, "online", "added to quarn"],
  [60.9, "control", "takes commands now"],
  [47, "firmware", "went from 01.07.00.00 to 01.08.02.00"],
  [46.99, "offline", "went offline"],
  [46.98, "online", "came online"],
  [33, "broken", "the nozzle drips and the first layer is uneven", "ida"],
  [32.4, "mended", "new nozzle, levelled again", "ida"],
  [21.2, "error", "The nozzle is clogged. Clean it and resume the print."],
  [21.1, "codes", "set aside HMS_0300_0D00_0001_0002", "ida"],
  [21.05, "cleared", "The nozzle is clogged. Clean it and resume the print."],
  [12, "buildplate", "Blue tag, first side up", "ida"],
  [11.6, "buildplate", "C, smooth side up", "ida"],
  [6.3, "filament", "AMS slot 2 holds PLA Matte in Ivory White", "ida"],
  [2.4, "filament", "AMS slot 4 holds PLA Basic in Sunflower Yellow", "ida"],
  [1.2, "command", "moved Z by -10 mm", "ida"],
  [1.19, "command", "homed its axes", "ida"],
];

const ENDS: Partial<Record<JobState, string>> = {
  [JobState.SUCCEEDED]: "finished",
  [JobState.FAILED]: "the print ended early",
  [JobState.CANCELED]: "the print ended early",
};

/** A printer nobody needs for longer than this is switched off now and then. */
const LONG = 20 * HOUR;

/** What shows in a whole year: when a printer was off, and when a print was held. */
function seedStandstills(quarn: Quarn, printerId: string): void {
  // In order of start, so that `jobs[i + 1]` is the print that follows and the time between the
  // two is the printer's idle time. The starts are bigints, and a comparison for `sort` has to
  // return a number.
  const jobs = quarn.jobs
    .list()
    .filter((job) => job.printerId === printerId && job.endedAt)
    .sort((a, b) => Number(a.startedAt - b.startedAt));
  for (const [i, { id: jobId, name, startedAt, endedAt }] of jobs.entries()) {
    // `part` is how far between `from` and `to` the line falls: from 100 to 200, 0.3 gives 130.
    const line = (kind: LineKind, text: string, from: number, to: number, part: number) =>
      note(quarn, { printerId, kind, text, at: Math.round(from + (to - from) * part), jobId });
    const [start, end] = [Number(startedAt), Number(endedAt)];
    // The 4th, 12th, 20th print and so on were held. The pause begins at 0.3 of the print and
    // lasts 0.05 to 0.25 of it: for `i` = 3 it ends at 0.5, for `i` = 11 at 0.4.
    if (i % 8 === 3) {
      line("state", `paused: ${name}`, start, end, 0.3);
      line("state", `printing: ${name}`, start, end, 0.3 + (i % 5) / 20 + 0.05);
    }
    // The last print has none after it; the 0 makes the gap negative, so no offline spell follows
    // it.
    const next = Number(jobs[i + 1]?.startedAt ?? 0);
    // In a gap of 40 hours the printer goes offline after 22 and is back after 38, before the next
    // print starts.
    if (i % 3 === 1 && next - end > LONG) {
      line("offline", "went offline", end, next, 0.55);
      line("online", "came online", end, next, 0.95);
    }
  }
}

/** The printers' logs as their prints and a few weeks in a shop have written them. */
export function seedLog(quarn: Quarn): void {
  const now = quarn.clock.now();
  const since = now - 45 * DAY;
  for (const { id: printerId, wifiDbm } of quarn.printers.list()) {
    // Days may be fractions: 46.99 and 46.98 lie about 14 minutes apart.
    for (const [days, kind, text, by] of TOLD)
      note(quarn, { printerId, kind, text, by, at: Math.round(now - days * DAY) });
    seedStandstills(quarn, printerId);
    for (let hour = 1; hour <= 30; hour++) {
      // Full hours, counted back: 1 is the hour that has begun, 30 is 29 hours before it.
      const at = Math.floor(now / HOUR) * HOUR - (hour - 1) * HOUR;
      // Every fifth reading is of a cold printer. The signal drops by 0 to 3 dBm, so that
      // neighbouring readings differ.
      const text = `nozzle ${hour % 5 ? 220 : 24}°, plate ${hour % 5 ? 60 : 25}°, Wi-Fi ${wifiDbm - (hour % 4)} dBm`;
      note(quarn, { printerId, kind: "reading", text, at });
    }
  }
  for (const job of quarn.jobs.list()) {
    const { id: jobId, printerId, name, startedAt, endedAt, state, plateMark } = job;
    // Prints of printers that are no longer in the table get no lines.
    if (Number(startedAt) < since || !quarn.printers.has(printerId)) continue;
    const line = (kind: LineKind, text: string, at: bigint, by = "") =>
      note(quarn, { printerId, kind, text, at: Number(at), by, jobId });
    // Eight seconds before the start. It is a bigint like `startedAt`, as the two kinds of number
    // cannot be mixed.
    line("command", `sent ${name} to it`, startedAt - 8000n, "quarn");
    line("state", `printing: ${name}`, startedAt);
    // A print without an end time is still under way and gets no closing line.
    if (endedAt) line("state", `${ENDS[state]}: ${name}`, endedAt);
    if (endedAt && plateMark?.clear)
      line("plate", "plate marked clear", plateMark.at, plateMark.by);
  }
}
