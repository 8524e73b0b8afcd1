/*
 * Adds up what each printer did in a period, by day and in total. The period and its days are
 * settled once for all printers; the prints and log lines of each then become spans of
 * milliseconds, which are cut against each other and spread over the days. Ready time is not
 * measured but is what remains of a day. Prints are put in order of their start before plate waits
 * are worked out, and pairing the log's lines relies on their coming newest first.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import {
  type Job,
  JobState,
  type PrinterEvent,
  type PrinterStats,
  PrinterStatsSchema,
  type TimeSplitSchema,
} from "../../protocol";
import { printersEver } from "../printers/former";
import { linesBefore } from "../printers/log";
import type { Quarn } from "../quarn";
import { invalid } from "../refusals";
import { FILAMENTS } from "../slicer/filaments";
import { Zone } from "./days";
import { hoursOff } from "./hours-on";
import { plateWaits, type Span } from "./plate-waits";

const HOUR = 3_600_000;
const MINUTE = 60_000;

/** Each day of a period takes its time to work out. */
const LONGEST_PERIOD = 20 * 366 * 24 * HOUR;

type Split = Required<Omit<MessageInitShape<typeof TimeSplitSchema>, "$typeName" | "$unknown">>;

/**
 * A fresh object each time, since statsOf adds into it, and only the keys given here are summed.
 */
const nothing = (): Split => ({
  printingMs: 0n,
  pausedMs: 0n,
  waitingMs: 0n,
  readyMs: 0n,
  offlineMs: 0n,
  unrecordedMs: 0n,
});

const shared = (a: Span, b: Span) => Math.max(0, Math.min(a.to, b.to) - Math.max(a.from, b.from));

/** What each printer did from `from` to `to`, cut into days as a clock in `zone` cuts them. */
export function statistics(quarn: Quarn, from: number, to: number, zoneName: string) {
  const now = quarn.clock.now();
  // Clocks of two computers differ a little.
  if (to > now + 24 * HOUR) throw invalid("There are no statistics of days to come");
  if (from && from < now - LONGEST_PERIOD) throw invalid("Statistics go back 20 years at most");
  const zone = new Zone(zoneName);
  const byPrinter = new Map<string, Job[]>();
  for (const job of quarn.jobs.list()) {
    if (!job.printerId || !job.startedAt) continue;
    const known = byPrinter.get(job.printerId);
    if (known) known.push(job);
    else byPrinter.set(job.printerId, [job]);
  }
  // To the minute, so that asking twice gives the same.
  const end = to || Math.floor(now / MINUTE) * MINUTE;
  let first = end;
  for (const jobs of byPrinter.values())
    for (const { startedAt } of jobs) first = Math.min(first, Number(startedAt));
  const period = { from: from ? wholeDayFrom(from, end, zone) : first, to: end };
  // The last moment is end - 1, as a period that ends at midnight would otherwise get one more day
  // without any length.
  const days = zone.days(period.from, Math.max(period.from, end - 1));
  // A printer that was taken out is told of only if a print of it ended after the period began;
  // one still without an end has 0 there and does not count.
  const isTold = ({ id }: { id: string }) =>
    quarn.printers.has(id) ||
    byPrinter.get(id)?.some(({ endedAt }) => Number(endedAt) > period.from) === true;
  const printers = printersEver(quarn)
    .filter(isTold)
    .map((printer) => statsOf(quarn, printer, byPrinter.get(printer.id) ?? [], period, days, zone));
  return { printers, dayStarts: days.map(BigInt) };
}

/**
 * The last seven days are today and the six whole ones before it: a day that is cut off would look like
 * a lazy one.
 */
function wholeDayFrom(from: number, end: number, zone: Zone): number {
  const day = zone.dayOf(from);
  // A day has at most 25 hours and the next at least 23, so 26 hours after its start is in the
  // next one.
  const next = zone.dayOf(day + 26 * HOUR);
  // A start on midnight is kept, and so is one whose next day would not begin before the end, as
  // with the last few hours; both are only rounded down to the minute.
  return day === from || next >= end ? Math.floor(from / MINUTE) * MINUTE : next;
}

function statsOf(
  quarn: Quarn,
  { id, name }: { id: string; name: string },
  all: Job[],
  period: Span,
  days: number[],
  zone: Zone,
): PrinterStats {
  const jobs = all.sort((a, b) => Number(a.startedAt - b.startedAt));
  const spanOf = (job: Job): Span => ({
    from: Number(job.startedAt),
    to: Number(job.endedAt) || period.to,
  });
  const lines = linesBefore(quarn, { printerId: id, kinds: [], limit: 1e9, before: 0n }).events;
  // Something is known of a printer from its first print or its oldest line in the log, whichever
  // came first; before that its time is unrecorded.
  const known = Math.min(
    period.to,
    ...[jobs[0]?.startedAt, lines.at(-1)?.at].flatMap((at) => (at ? Number(at) : [])),
  );
  // Nothing more is known of a printer that was taken out.
  const left = quarn.printers.has(id) ? period.to : Number(jobs.at(-1)?.endedAt ?? 0);
  // A print still running has 0 as its end, which is before the period, so it is left out of what
  // is counted by end.
  const ended = jobs.filter(({ endedAt }) => shares(Number(endedAt), period));
  // All prints go in, not just those of the period: a plate may have been waiting since before it,
  // and the next start ends a wait.
  const waitsByPrint = plateWaits(jobs, lines, left);
  const waits = waitsByPrint.flat();

  const spans = days.map((day, i) => ({
    from: Math.max(day, period.from),
    to: Math.max(day, Math.min(days[i + 1] ?? period.to, period.to)),
  }));
  const prints = jobs.map(spanOf);
  const pauses = stretches(lines, ["state"], /^paused/, period.to);
  const outages = stretches(lines, ["online", "offline"], /^went offline/, period.to);
  const printing = byDay(prints, spans);
  const waiting = byDay(waits, spans);
  // A printer that cannot be reached prints on, as it does while nobody hears it.
  const busy = [...prints, ...waits];
  const away = [
    { from: 0, to: known },
    { from: left, to: period.to },
  ];
  // Hours not noted count as unrecorded only where nothing else accounts for them, or the same
  // time would be taken off a day twice.
  const unheard = [...away, ...without(hoursOff(quarn), [...away, ...busy])];
  const unrecorded = byDay(unheard, spans);
  const offline = byDay(without(outages, [...unheard, ...busy]), spans);
  const paused = byDay(pauses, spans);
  const timeByDay = spans.map((day, i): Split => {
    const unknown = unrecorded[i] ?? 0;
    // 24 hours with 10 of printing, 2 of waiting and none unrecorded leave 12; 3 offline then make
    // 9 ready.
    const rest = day.to - day.from - unknown - (printing[i] ?? 0) - (waiting[i] ?? 0);
    const off = Math.max(0, Math.min(rest, offline[i] ?? 0));
    const held = Math.min(printing[i] ?? 0, paused[i] ?? 0);
    return {
      printingMs: BigInt((printing[i] ?? 0) - held),
      pausedMs: BigInt(held),
      waitingMs: BigInt(waiting[i] ?? 0),
      readyMs: BigInt(Math.max(0, rest - off)),
      offlineMs: BigInt(off),
      unrecordedMs: BigInt(unknown),
    };
  });
  const time = nothing();
  for (const day of timeByDay)
    for (const key of Object.keys(time) as (keyof Split)[]) time[key] += day[key];

  const count = (state: JobState, list = ended) => list.filter((job) => job.state === state).length;
  const outcomes = (list: Job[]) => ({
    finished: count(JobState.SUCCEEDED, list),
    failed: count(JobState.FAILED, list),
    canceled: count(JobState.CANCELED, list),
  });
  const endedByDay = spans.map((): Job[] => []);
  for (const job of ended) endedByDay[indexAt(spans, Number(job.endedAt))]?.push(job);
  const late = lines.filter(({ at }) => shares(Number(at), period));
  const signals = late
    .filter(({ kind }) => kind === "reading")
    .flatMap(({ text }) => /Wi-Fi (-\d+) dBm/.exec(text)?.slice(1).map(Number) ?? []);
  // Plate waits are one sum for each print whose first wait began in the period, in full even
  // where they reach beyond it. Signals go out as sum and count, so that printers can be averaged
  // together.
  return create(PrinterStatsSchema, {
    printerId: id,
    printerName: name,
    time,
    timeByDay,
    outcomesByDay: endedByDay.map(outcomes),
    ...outcomes(ended),
    finishedSeconds: ended
      .filter(({ state }) => state === JobState.SUCCEEDED)
      .map(({ startedAt, endedAt }) => Math.round(Number(endedAt - startedAt) / 1000)),
    plateWaitsMs: waitsByPrint
      .filter(([wait]) => wait && shares(wait.from, period))
      .map((own) => BigInt(own.reduce((sum, { from, to }) => sum + to - from, 0))),
    queueWaitsMs: jobs
      .filter(({ startedAt, external }) => !external && shares(Number(startedAt), period))
      .map(({ startedAt, queuedAt }) => (startedAt > queuedAt ? startedAt - queuedAt : 0n)),
    filament: filamentOf(quarn, ended),
    errors: errorsOf(ended, late),
    signalDbmSum: BigInt(signals.reduce((sum, dbm) => sum + dbm, 0)),
    signalReadings: signals.length,
    printingByHour: hoursOf(prints, pauses, period, zone),
  });
}

/** The last of these that begins by `at`, or the first. */
function indexAt(spans: readonly Span[], at: number): number {
  // A search by halves, so the spans must be in order of their start. For an empty list it gives
  // 0, where callers must expect to find nothing.
  let [low, high] = [0, spans.length - 1];
  while (low < high) {
    // Rounded up, as low = 0 and high = 1 would otherwise give 0 again and again.
    const middle = Math.ceil((low + high) / 2);
    if ((spans[middle]?.from ?? 0) <= at) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** How much of these spans lies in each day. */
function byDay(spans: readonly Span[], days: readonly Span[]): number[] {
  const sums = new Array<number>(days.length).fill(0);
  for (const span of spans) {
    // Begins at the day the span starts in and stops at the first that begins at or after its end,
    // so a short span costs little in a long period.
    for (let i = indexAt(days, span.from); i < days.length; i++) {
      const day = days[i] as Span;
      if (day.from >= span.to) break;
      sums[i] = (sums[i] ?? 0) + shared(day, span);
    }
  }
  return sums;
}

const shares = (at: number, { from, to }: Span) => at >= from && at < to;

/** From each line of the log that says so to the next of these kinds; it comes newest first. */
function stretches(
  log: readonly Pick<PrinterEvent, "at" | "kind" | "text">[],
  kinds: readonly string[],
  text: RegExp,
  end: number,
): Span[] {
  // In this order the line before in the list is the one that came later and ends the stretch; the
  // newest lasts to the end.
  const lines = log.filter(({ kind }) => kinds.includes(kind));
  return lines.flatMap((line, i) =>
    text.test(line.text) ? [{ from: Number(line.at), to: Number(lines[i - 1]?.at ?? end) }] : [],
  );
}

/** What of these spans lies in none of the others, of which no two overlap. */
function without(spans: readonly Span[], others: readonly Span[]): Span[] {
  const taken = others.filter(({ from, to }) => from < to).sort((a, b) => a.from - b.from);
  return spans.flatMap((span) => {
    const left: Span[] = [];
    let from = span.from;
    // 0 to 10 without 2 to 4 and 6 to 12 leaves 0 to 2 and 4 to 6.
    for (let i = indexAt(taken, from); i < taken.length; i++) {
      const other = taken[i] as Span;
      if (other.from >= span.to) break;
      if (other.from > from) left.push({ from, to: other.from });
      // The first one looked at may end before the span starts, and must not draw its start back.
      from = Math.max(from, other.to);
    }
    return from < span.to ? [...left, { from, to: span.to }] : left;
  });
}

/** What the maker calls a colour of whichever filament of that material has it. */
const codeOf = (material: string, color: string): string =>
  FILAMENTS.filter((line) => line.material === material)
    .flatMap(({ colors }) => colors)
    .find((one) => one[1] === color)?.[2] ?? "";

function filamentOf(quarn: Quarn, jobs: readonly Job[]) {
  const uses = new Map<
    string,
    { material: string; color: string; colorCode: string; grams: number }
  >();
  for (const { bedId, slice, percent, state } of jobs) {
    const part = state === JobState.SUCCEEDED ? 1 : percent / 100;
    const bed = quarn.beds.get(bedId);
    const chosen = [bed?.settings, ...(bed?.items ?? [])];
    for (const { material, color, grams, unused } of slice?.filaments ?? []) {
      if (unused) continue;
      const own = chosen.find((one) => one?.color === color)?.colorCode;
      const colorCode = own || codeOf(material, color);
      const key = [material, color, colorCode].join();
      const use = uses.get(key) ?? { material, color, colorCode, grams: 0 };
      use.grams += grams * part;
      uses.set(key, use);
    }
  }
  return [...uses.values()];
}

/** What the printer reported, and why it gave prints up; not what people say of a print. */
function errorsOf(
  jobs: readonly Job[],
  lines: readonly Pick<PrinterEvent, "at" | "kind" | "text">[],
) {
  const reported = lines.filter(({ kind }) => kind === "error");
  // A failure the log already holds with the same text during the print would otherwise count
  // twice.
  const isNew = ({ failure, startedAt, endedAt }: Job) =>
    failure &&
    !reported.some(({ at, text }) => text === failure && at >= startedAt && at <= endedAt);
  const given = jobs.filter(
    (job) => job.state === JobState.FAILED && job.endedBy === "the printer" && isNew(job),
  );
  const counts = new Map<string, number>();
  for (const text of [...reported.map(({ text }) => text), ...given.map(({ failure }) => failure)])
    counts.set(text, (counts.get(text) ?? 0) + 1);
  return [...counts].map(([text, count]) => ({ text, count }));
}

/** The time printing in each hour of the week. */
function hoursOf(
  prints: readonly Span[],
  pauses: readonly Span[],
  period: Span,
  zone: Zone,
): bigint[] {
  const hours = new Array<number>(7 * 24).fill(0);
  const add = (span: Span, sign: 1 | -1) => {
    const end = Math.min(span.to, period.to);
    let at = Math.max(span.from, period.from);
    while (at < end) {
      // Goes from full hour to full hour, so that each piece falls into one slot: 10:40 to 12:10
      // adds 20, 60 and 10 minutes.
      const next = Math.min(end, zone.nextHour(at));
      const hour = zone.weekHour(at);
      hours[hour] = (hours[hour] as number) + sign * (next - at);
      at = next;
    }
  };
  for (const print of prints) add(print, 1);
  for (const pause of pauses) add(pause, -1);
  // Pauses are taken off whole, so one outside the prints could leave less than 0.
  return hours.map((ms) => BigInt(Math.max(0, ms)));
}
