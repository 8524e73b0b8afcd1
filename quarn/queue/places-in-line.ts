import { create } from "@bufbuild/protobuf";
import { type Bed, type Job, JobLineSchema, type Printer, SliceState } from "../../protocol";
import { driveAwayOf } from "../library/reading";
import { blockingFaults, faultWords } from "../printers/faults";
import type { Quarn } from "../quarn";
import { isMeantFor, isSliced, obstacleOf, whyNone } from "./can-print";
import { queued } from "./order";

const isBusy = (quarn: Quarn, { id }: Printer) => Boolean(quarn.machines.get(id)?.run);

/** The printers that somebody chose for a bed. */
export const chosenFor = (quarn: Quarn, { target }: Pick<Bed, "target">): Printer[] =>
  target ? quarn.printers.list().filter((printer) => isMeantFor(target, printer)) : [];

/** The drive without which a bed cannot be sliced; it may stay away for days. */
const driveFor = (quarn: Quarn, bed: Bed): string =>
  isSliced(bed) || bed.sliceState === SliceState.FAILED ? "" : driveAwayOf(quarn, bed.items);

/** Those of them that would print it. */
export const takers = (quarn: Quarn, bed: Bed): Printer[] =>
  driveFor(quarn, bed) ? [] : chosenFor(quarn, bed).filter((printer) => !obstacleOf(printer, bed));

/** Why none of them would, in a sentence. */
export function whyNoTaker(quarn: Quarn, bed: Bed): string {
  const drive = driveFor(quarn, bed);
  return drive ? `${drive} is not connected` : whyNone(chosenFor(quarn, bed), bed);
}

/** What keeps the next print from starting where a printer is ready for it; empty while nothing does. */
export const whyNoStart = (quarn: Quarn) => quarn.note("why no print starts", "");

const CHANGING_MS = 60_000;

/**
 * Somebody may still be at what it is to print: its bed was changed since it was queued, less than a
 * minute ago. A new name alone makes no new slice.
 */
export function isChanging(quarn: Quarn, { queuedAt }: Job, { sliceId, updatedAt }: Bed): boolean {
  const { createdAt: slicedAt = 0n } = quarn.slices.get(sliceId) ?? {};
  if (slicedAt <= queuedAt || updatedAt <= queuedAt) return false;
  const since = quarn.clock.now() - Number(updatedAt);
  // Where the clock was set back, nobody knows how long that was.
  return since >= 0 && since * quarn.clock.speed < CHANGING_MS;
}

type Standing = Pick<Job, "lines" | "waiting" | "waitingOnCodes">;

function standingOf(quarn: Quarn, job: Job, bed: Bed, places: Map<string, number>): Standing {
  const able = takers(quarn, bed);
  const lines = able.map(({ id }) => {
    const place = (places.get(id) ?? 0) + 1;
    places.set(id, place);
    return create(JobLineSchema, { printerId: id, place });
  });
  const reporting = driveFor(quarn, bed)
    ? []
    : chosenFor(quarn, bed).filter((printer) => obstacleOf(printer, bed) === "codes");
  const idle = able.filter((printer) => !isBusy(quarn, printer));
  // It is the first in line for a printer that is ready, and starts there once it is sliced.
  const isNext = idle.some(({ id, plateClear }) => plateClear && places.get(id) === 1);
  const full = isNext ? [] : idle.filter(({ plateClear }) => !plateClear);
  const names = full.map(({ name }) => name).join(" or ");
  const plates = full.length ? `Waits for a clear plate on ${names}` : "";
  const start = isChanging(quarn, job, bed)
    ? "Starts a minute after its last change"
    : whyNoStart(quarn).value;
  const held = isNext ? start : plates;
  // Whoever has the codes set aside sees whose they are, and what they say.
  const reports = reporting.map(
    (printer) => `${printer.name} reports: ${faultWords({ errors: blockingFaults(printer) })}`,
  );
  const waits = [...reports, held].filter(Boolean).join(" · ");
  const waiting = able.length + reporting.length ? waits : whyNoTaker(quarn, bed);
  return { lines, waitingOnCodes: reporting.map(({ id }) => id), waiting };
}

const NOWHERE: Standing = { lines: [], waiting: "", waitingOnCodes: [] };

function isSame(a: Standing, b: Standing): boolean {
  const words = ({ lines, waiting, waitingOnCodes }: Standing) =>
    [waiting, ...waitingOnCodes, ...lines.map((line) => `${line.printerId} ${line.place}`)].join();
  return words(a) === words(b);
}

/** Brings what each queued print says of its chances up to date. */
function settle(quarn: Quarn): void {
  const { ready, later } = queued(quarn);
  const places = new Map<string, number>();
  for (const job of [...ready, ...later]) {
    const bed = quarn.beds.get(job.bedId);
    const isKept = job.later && bed?.items.length;
    const standing = bed && !isKept ? standingOf(quarn, job, bed, places) : NOWHERE;
    const name = bed?.title ?? job.name;
    const target = bed?.target ?? job.target;
    if (!isSame(job, standing) || job.name !== name || job.target !== target)
      quarn.jobs.put({ ...job, ...standing, name, target });
  }
}

const DECIDES = ["jobs", "beds", "printers", "machines", "notes"];

/** Keeps it up to date, whatever changes. */
export function followStandings(quarn: Quarn): void {
  quarn.records.follow((touched) => {
    if (DECIDES.some((name) => touched.has(name))) settle(quarn);
  });
  quarn.change(() => settle(quarn));
}
