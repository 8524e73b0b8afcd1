import type { PrinterEvent } from "../../protocol";
import { newId } from "../library/library";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { plain } from "../table";

export type LineKind =
  | "online"
  | "offline"
  | "control"
  | "firmware"
  | "state"
  | "plate"
  | "buildplate"
  | "filament"
  | "command"
  | "reading"
  | "error"
  | "cleared"
  | "codes"
  | "broken"
  | "mended";

interface Line {
  id: string;
  printerId: string;
  at: number;
  kind: LineKind;
  text: string;
  by?: string;
  jobId?: string;
}

const linesOf = once((quarn) => quarn.records.table("printer log", plain<Line>()));

const DAY = 24 * 3_600_000;

/** What was read off a printer on one day. */
interface Day {
  /** The printer's, and the number of the day. */
  id: string;
  lines: Line[];
}

/** Of all that is logged readings alone come without end, so they are on the disk until somebody looks. */
const readingsOf = once((quarn) => quarn.records.tableOnDisk("printer readings", plain<Day>()));

/** Writes a line into the log of a printer. */
export function note(quarn: Quarn, said: Omit<Line, "id" | "at"> & { at?: number }): void {
  const line = { id: newId(), at: quarn.clock.now(), ...said };
  if (line.kind !== "reading") {
    linesOf(quarn).put(line);
    return;
  }
  const days = readingsOf(quarn);
  const id = `${line.printerId} ${Math.floor(line.at / DAY)}`;
  days.put({ id, lines: [...(days.get(id)?.lines ?? []), line] });
}

/** The newest readings before a time, of whole days: more than `limit` where there are so many. */
function readingsBefore(quarn: Quarn, printerId: string, before: number, limit: number): Line[] {
  const days = readingsOf(quarn);
  const ids = [...days.rows.keys()].filter((id) => id.startsWith(`${printerId} `));
  const found: Line[] = [];
  for (const id of ids.sort().reverse()) {
    if (found.length > limit) break;
    found.push(...(days.get(id)?.lines ?? []).filter(({ at }) => at < before));
  }
  return found;
}

/** A page of the log, newest first; lines of the same moment are never torn apart. */
export function linesBefore(
  quarn: Quarn,
  asked: { printerId: string; kinds: string[]; limit: number; before: bigint },
): { events: Omit<PrinterEvent, "$typeName">[]; more: boolean } {
  const { printerId, kinds } = asked;
  const limit = asked.limit || 60;
  const before = Number(asked.before) || Number.POSITIVE_INFINITY;
  const isAsked = (kind: LineKind) => !kinds.length || kinds.includes(kind);
  const lines = linesOf(quarn)
    .by("printerId", printerId)
    .filter(({ kind, at }) => isAsked(kind) && at < before);
  if (isAsked("reading")) lines.push(...readingsBefore(quarn, printerId, before, limit));
  lines.reverse().sort((a, b) => b.at - a.at);
  const { page, rest } = pageOf(lines, limit, ({ at }) => at);
  const events = page.map(({ at, kind, text, by = "", jobId = "" }) => ({
    at: BigInt(at),
    kind,
    by,
    text,
    jobId,
  }));
  return { events, more: rest > 0 };
}

/** The first `limit` of a sorted list, and those that share the time of the last of them. */
export function pageOf<T>(list: T[], limit: number, timeOf: (one: T) => number) {
  const last = list[limit - 1];
  let end = Math.min(limit, list.length);
  while (last && end < list.length && timeOf(list[end] as T) === timeOf(last)) end++;
  return { page: list.slice(0, end), rest: list.length - end };
}
