import type { PrinterEvent } from "../../../protocol";
import { newId } from "../library/library";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { plain } from "../records";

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

/** Writes a line into the log of a printer. */
export function note(quarn: Quarn, line: Omit<Line, "id" | "at"> & { at?: number }): void {
  linesOf(quarn).put({ id: newId(), at: quarn.clock.now(), ...line });
}

/** So long each printer's hourly readings are kept: of all that is logged they alone come without end. */
const READINGS_MS = 30 * 24 * 3_600_000;

export async function forgetReadings(quarn: Quarn): Promise<void> {
  const lines = linesOf(quarn);
  const before = quarn.clock.now() - READINGS_MS;
  const old: string[] = [];
  for await (const { id, kind, at } of lines.unhurried())
    if (kind === "reading" && at < before) old.push(id);
  if (quarn.isClosed) return;
  quarn.change(() => {
    for (const id of old) lines.delete(id);
  });
}

/** A page of the log, newest first; lines of the same moment are never torn apart. */
export function linesBefore(
  quarn: Quarn,
  asked: { printerId: string; kinds: string[]; limit: number; before: bigint },
): { events: Omit<PrinterEvent, "$typeName">[]; more: boolean } {
  const { printerId, kinds, limit, before } = asked;
  const lines = linesOf(quarn)
    .by("printerId", printerId)
    .filter(
      (line) =>
        (!kinds.length || kinds.includes(line.kind)) && (!before || line.at < Number(before)),
    )
    .reverse()
    .sort((a, b) => b.at - a.at);
  const { page, rest } = pageOf(lines, limit || 60, ({ at }) => at);
  const events = page.map(({ at, kind, text, by = "", jobId = "" }) => ({
    // Earlier versions wrote parts of milliseconds.
    at: BigInt(Math.floor(at)),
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
