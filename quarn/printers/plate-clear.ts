// Whether the plate of a printer is clear: the next print waits until it is.
import { create } from "@bufbuild/protobuf";
import { ChangerSort, type PlateMark, PlateMarkSchema, type Printer } from "../../protocol";
import type { Quarn } from "../quarn";
import { found, refusal } from "../refusals";
import { blockingFaults } from "./faults";
import { note } from "./log";
import type { Run } from "./machines";

/** Who or what said whether a plate is clear, and when. */
export function plateMark(
  at: number,
  clear: boolean,
  how: string,
  by: string,
  text = "",
): PlateMark {
  return create(PlateMarkSchema, { clear, how, by, at: BigInt(at), note: text });
}

/** What a printer says of a plate that something was printed on. */
export function fullPlate(at: number) {
  const mark = plateMark(at, false, "print", "");
  return { plateClear: false, plateChangedAt: mark.at, plateMark: mark };
}

/** Nobody knows any more what stands on the plates; gives whether there are any. */
export function doubtPlates({ clock, printers }: Quarn): boolean {
  const clear = printers.list().filter(({ plateClear }) => plateClear);
  for (const printer of clear) printers.put({ ...printer, ...fullPlate(clock.now()) });
  return clear.length > 0;
}

/** Keeps what is said of a plate, also with the last print that lay on it. */
function keepMark(quarn: Quarn, printer: Printer, mark: PlateMark): Printer {
  const { clear: plateClear, at: plateChangedAt } = mark;
  const job = quarn.jobs.get(printer.current?.jobId ?? "");
  if (job) quarn.jobs.put({ ...job, plateMark: mark });
  return quarn.printers.put({ ...printer, plateClear, plateChangedAt, plateMark: mark });
}

/** A jam is told within a minute; a fault that comes later is none of the changer's. */
const JAM_MS = 60_000;

/** The printer with what it reports now: a fault right after its changer freed the plate takes that back. */
export function doubtChanger(quarn: Quarn, printer: Printer): Printer {
  const { plateClear, plateMark: said } = printer;
  if (!plateClear || said?.how !== "changer" || !blockingFaults(printer).length) return printer;
  const since = quarn.clock.now() - Number(said.at);
  if (since * quarn.clock.speed > JAM_MS) return printer;
  return keepMark(quarn, printer, plateMark(quarn.clock.now(), false, "print", ""));
}

/** A changer frees the plate of a finished print; any other plate waits for the person. */
export function plateAfter(
  printer: Printer,
  run: Run,
  succeeded: boolean,
  at: number,
): Partial<Printer> {
  const { plateChanger: changer } = printer;
  const full = fullPlate(at);
  const { plateChangedAt } = full;
  // A print that began before the printer had this changer does not end with its routine.
  if (!succeeded || !changer?.ready || changer.kindId !== run.changer) return full;
  const isStack = changer.sort !== ChangerSort.CLEARER;
  if (isStack && !changer.platesLeft)
    return { ...full, plateChanger: { ...changer, askedToLoad: true } };
  // Also when a fault is reported: a plate too many in the count would have a print begin on none.
  const plateChanger = isStack ? { ...changer, platesLeft: changer.platesLeft - 1 } : changer;
  // It may be the changer that is at fault.
  if (blockingFaults(printer).length > 0) return { ...full, plateChanger };
  const mark = plateMark(at, true, "changer", changer.name);
  return { plateClear: true, plateChangedAt, plateMark: mark, plateChanger };
}

interface Said {
  printerId: string;
  clear: boolean;
  note: string;
  /** The print that it is said of, where another one may have been on the plate since. */
  jobId?: string;
}

/** A person says whether it is clear, perhaps with a note. */
export function setPlateClear(
  quarn: Quarn,
  { printerId, clear, note: words, jobId }: Said,
  by: string,
): void {
  const printer = found(quarn.printers.get(printerId), "the printer");
  if (quarn.machines.get(printerId)?.run) throw refusal(`${printer.name} has a print on it`);
  if (clear && jobId && jobId !== printer.current?.jobId)
    throw refusal(`Another print has been on the plate of ${printer.name} since`);
  const mark = plateMark(quarn.clock.now(), clear, "hand", by, words);
  keepMark(quarn, printer, mark);
  const text = `plate marked ${clear ? "clear" : "not clear"}${words && `: ${words}`}`;
  note(quarn, { printerId, kind: "plate", text, by });
}
