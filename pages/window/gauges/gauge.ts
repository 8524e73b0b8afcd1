import { type Job, JobState, type Printer, PrinterStatus } from "../../../protocol";
import { minutes, plural } from "../../data/formats";
import { printerLook, running } from "../../data/printer-states";

export const GAUGE_WIDTH = 104;
export const GAUGE_GAP = 8;

/** Whether so many gauges stand side by side in the room, in pixels. */
export function fits(count: number, room: number): boolean {
  return count > 0 && count * GAUGE_WIDTH + (count - 1) * GAUGE_GAP <= room;
}

/** How far a printer is through the prints that are for it alone. */
interface QueueProgress {
  percent: number;
  done: number;
  /** 1 while a print is under way. */
  current: number;
  waiting: number;
}

export interface Gauge {
  /** "own" is the printer's own colour. */
  tone: "own" | "red" | "gray" | "orange" | "green";
  /** The current print's percent. */
  print: number | undefined;
  queue: QueueProgress | undefined;
  /** The printer's state. */
  word: string;
  /** The figures say something now. */
  numbers: boolean;
  tip: string;
  detail: string;
}

/** Whether a queued print is for this printer and no other. */
function forPrinter({ state, printerId, later, target }: Job, id: string): boolean {
  if (state === JobState.STARTING) return printerId === id;
  if (state !== JobState.QUEUED || later || !target || target.any || target.model) return false;
  return target.printerIds.length === 1 && target.printerIds[0] === id;
}

/** What a print's place in the queue's progress needs of it. */
type Measured = Pick<Job, "queuedAt" | "startedAt"> & Partial<Pick<Job, "id" | "slice">>;

/** A print that nobody knows the time of reaches back to none that are done. */
const askedAt = ({ queuedAt, startedAt }: Measured) => Number(queuedAt || startedAt) || Infinity;
const estimate = ({ slice }: Measured) => slice?.estimateSeconds ?? 0;
const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);

export function queued(printer: Printer, queue: Job[], recent: Job[]): QueueProgress | undefined {
  const waiting = queue.filter((job) => forPrinter(job, printer.id));
  const here = recent.filter(({ printerId }) => printerId === printer.id);
  const current = underWay(printer, here);
  if (waiting.length === 0 && !current) return undefined;

  const unfinished: Measured[] = current ? [...waiting, current] : waiting;
  const since = Math.min(...unfinished.map(askedAt));
  const done = here.filter(
    ({ state, endedAt }) => state === JobState.SUCCEEDED && Number(endedAt) >= since,
  );
  // A print without an estimate counts as long as the others.
  const known = [...done, ...unfinished].map(estimate).filter((seconds) => seconds > 0);
  const usual = known.length > 0 ? sum(known) / known.length : 1;
  const length = (job: Measured) => estimate(job) || usual;

  const behind = sum(done.map(length));
  const through = current ? ((printer.current?.percent ?? 0) / 100) * length(current) : 0;
  const percent = (100 * (behind + through)) / (behind + sum(unfinished.map(length)));
  return {
    percent: Math.min(100, Math.max(0, Math.round(percent))),
    done: done.length,
    current: current ? 1 : 0,
    waiting: waiting.length,
  };
}

/** The print on a running printer, which the history may not know yet. */
function underWay(printer: Printer, here: Job[]): Measured | undefined {
  if (!running(printer)) return undefined;
  const known = here.find(({ state }) => state === JobState.PRINTING || state === JobState.PAUSED);
  return known ?? { queuedAt: 0n, startedAt: 0n };
}

function toneOf({ broken, online, status, stopped }: Printer): Gauge["tone"] {
  const failed = status === PrinterStatus.FAILED;
  if (broken || (failed && !stopped && online)) return "red";
  if (!online) return "gray";
  if (status === PrinterStatus.PAUSED) return "orange";
  if (status === PrinterStatus.FINISHED) return "green";
  return failed ? "gray" : "own";
}

function stateWords(printer: Printer): string {
  const { label } = printerLook(printer);
  const { current } = printer;
  if (!running(printer) || !current) return label;
  const left = current.remainingMinutes > 0 ? `, ${minutes(current.remainingMinutes)} left` : "";
  return `${label}: ${current.name || "a print"}, ${current.percent}%${left}`;
}

function queueWords(name: string, queue: QueueProgress | undefined): string {
  const others = "A print queued for any printer counts for none until one takes it.";
  if (!queue) return `Nothing is queued for ${name} alone. ${others}`;
  const { percent, done, current, waiting } = queue;
  const now = current ? "1 under way, " : "";
  return `${percent}% through its queue: ${plural(done, "print")} done, ${now}${waiting} still queued for ${name} alone. ${others}`;
}

export function gauge(printer: Printer, queue: Job[], recent: Job[]): Gauge {
  const progress = queued(printer, queue, recent);
  const measured = running(printer) || printer.status === PrinterStatus.FINISHED;
  return {
    tone: toneOf(printer),
    print: measured ? (printer.current?.percent ?? 0) : undefined,
    queue: progress,
    word: printerLook(printer).label,
    numbers: running(printer) && printer.online && !printer.broken,
    tip: `${printer.name}. ${stateWords(printer)}`,
    detail: queueWords(printer.name, progress),
  };
}
