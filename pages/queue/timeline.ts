import type { ForecastLane, ForecastPrint, ForecastRun } from "../../protocol";
import { dayWord } from "./plan-words";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/** The fewest and the most pixels that an hour takes. */
const LEAST_PER_HOUR = 96;
const MOST_PER_HOUR = 220;
/** From this many pixels an hour, the half hours are marked too. */
const HALVES_FROM = 160;

const LONGEST_PAST = 2 * HOUR;
/** Room after the last end. */
const AFTER = 20 * MINUTE;
/** The least length shown of a print whose end is not known. */
const OPEN = HOUR;
/** Time and pixels that each print without a start adds at the end of its lane. */
const LATER = 40 * MINUTE;
const LATER_WIDTH = 58;
const GAP = 6;
/** Pixels before the first moment shown. */
const LEFT = 8;

/** How moments become pixels. */
interface Scale {
  /** The moment at the left edge. */
  origin: number;
  /** Pixels for each millisecond. */
  perMs: number;
  width: number;
}

interface Mark {
  at: number;
  x: number;
  label: string;
  /** A whole hour, not a half. */
  hour: boolean;
}

/** A print in its printer's lane. Times are 0 while they are not known. */
interface Print {
  key: string;
  bedId: string;
  name: string;
  start: number;
  end: number;
  seconds: number;
  running: Pick<ForecastRun, "percent" | "paused" | "sending"> | undefined;
  slicing: boolean;
  /** Its plate is cleared by hand before it starts. */
  byHand: boolean;
  /** The other printers that could print it. */
  or: string[];
}

/** A print's block on the timeline. */
export interface Span extends Print {
  x: number;
  width: number;
}

export function xOf({ origin, perMs }: Scale, at: number): number {
  return (at - origin) * perMs;
}

/** When a running print began: going by its pace where that is known, for it may have been paused. */
export function started(now: number, percent: number, end: number, start: number): number {
  if (end > now && percent > 0 && percent < 100) {
    return now - ((end - now) * percent) / (100 - percent);
  }
  return start && start < now ? start : now;
}

export function startedRun(now: number, { percent, endsAt, startedAt }: ForecastRun): number {
  return started(now, percent, Number(endsAt), Number(startedAt));
}

/** How much of the past the timeline shows, so that running prints are seen from their start. */
export function past(now: number, starts: number[]): number {
  return Math.min(LONGEST_PAST, Math.max(0, ...starts.map((start) => now - start)));
}

/** The last moment the timeline reaches. */
export function horizon(now: number, lanes: ForecastLane[]): number {
  let end = now;
  for (const { running, prints } of lanes) {
    if (running) end = Math.max(end, Number(running.endsAt) || now + OPEN);
    let unplaced = 0;
    for (const { startsAt, endsAt } of prints) {
      if (endsAt) end = Math.max(end, Number(endsAt));
      else if (startsAt) end = Math.max(end, Number(startsAt) + OPEN);
      else unplaced++;
    }
    end += unplaced * LATER;
  }
  return end + AFTER;
}

/** Spreads the time from `origin` to `end` over the room, or over more where it is long. */
export function scaleFor(origin: number, end: number, room: number): Scale {
  const hours = Math.max(end - origin, HOUR) / HOUR;
  const fitting = (room - LEFT) / hours;
  const perHour = Math.min(MOST_PER_HOUR, Math.max(LEAST_PER_HOUR, fitting));
  const perMs = perHour / HOUR;
  return { origin: origin - LEFT / perMs, perMs, width: Math.max(room, hours * perHour + LEFT) };
}

export function marks(scale: Scale, now: number): Mark[] {
  const { origin, perMs, width } = scale;
  const step = perMs * HOUR >= HALVES_FROM ? HOUR / 2 : HOUR;
  const end = origin + width / perMs;
  const found: Mark[] = [];
  for (let at = new Date(origin).setMinutes(0, 0, 0); at <= end; at += step) {
    const x = xOf(scale, at);
    if (x >= 0 && x <= width) found.push({ at, x, ...markWords(at, now) });
  }
  return found;
}

function markWords(at: number, now: number): { label: string; hour: boolean } {
  const time = new Date(at);
  const hours = time.getHours();
  const minutes = time.getMinutes();
  const twelve = hours % 12 || 12;
  if (minutes > 0) return { label: `${twelve}:${String(minutes).padStart(2, "0")}`, hour: false };
  const label = `${twelve} ${hours < 12 ? "am" : "pm"}`;
  const day = hours === 0 ? dayWord(at, now) : "";
  return { label: day ? `${day} ${label}` : label, hour: true };
}

/** A lane's blocks; `after` holds those without a start, which follow the others. */
export function spansOf(
  { running, prints }: ForecastLane,
  scale: Scale,
  now: number,
  reach: number,
  nameOf: (printerId: string) => string,
): { spans: Span[]; after: Span[] } {
  const { perMs } = scale;
  const planned = prints.filter(({ startsAt }) => startsAt);
  const unplaced = prints.filter(({ startsAt }) => !startsAt);
  const widthOf = ({ start, end }: Print) => {
    if (end) return Math.max(2, (end - start) * perMs);
    // One whose end is not known leaves room for those that follow it.
    return Math.max((reach - start) * perMs - unplaced.length * LATER_WIDTH, OPEN * perMs);
  };
  const spans = [
    ...(running ? [runningPrint(running, now)] : []),
    ...planned.map((print) => plannedPrint(print, nameOf)),
  ].map((print) => ({ ...print, x: xOf(scale, print.start), width: widthOf(print) }));

  const last = spans.at(-1);
  const from = (last ? last.x + last.width : 0) + GAP;
  const after = unplaced.map((print, i) => ({
    ...plannedPrint(print, nameOf),
    x: from + i * LATER_WIDTH,
    width: LATER_WIDTH - GAP,
  }));
  return { spans, after };
}

function runningPrint(run: ForecastRun, now: number): Print {
  const { jobId, bedId, name, percent, paused, sending } = run;
  const start = startedRun(now, run);
  const end = Number(run.endsAt);
  return {
    key: jobId || "running",
    bedId,
    name,
    start,
    end,
    seconds: end ? Math.round((end - start) / 1000) : 0,
    running: { percent, paused, sending },
    slicing: false,
    byHand: false,
    or: [],
  };
}

function plannedPrint(print: ForecastPrint, nameOf: (printerId: string) => string): Print {
  const { jobId, bedId, name, seconds, slicing, plateByHand, orPrinterIds } = print;
  return {
    key: jobId,
    bedId,
    name,
    start: Number(print.startsAt),
    end: Number(print.endsAt),
    seconds,
    running: undefined,
    slicing,
    byHand: plateByHand,
    or: orPrinterIds.map(nameOf),
  };
}

type Detail = "none" | "picture" | "name" | "times";

/** How much a block of this width has room to say. */
export function detailAt(width: number): Detail {
  if (width < 30) return "none";
  if (width < 76) return "picture";
  return width < 170 ? "name" : "times";
}
