import { type Bed, type Job, JobState, type Printer, type SliceSummary } from "../../protocol";
import { noteDeed } from "../keeping/last-deed";
import { changerOf } from "../printers/changers";
import { begin, end, holdUntilKept, isSending } from "../printers/prints";
import type { Quarn } from "../quarn";
import { diskProblem } from "../refusals";
import { isSliced, summaryFor, takesNothing } from "./can-print";
import { queued } from "./order";
import { chosenFor, isChanging, takers, whyNoStart } from "./places-in-line";
import { filesOf } from "./prints-kept";
import { holdsStill, inItsFilaments, traysInUse } from "./used-trays";

const isFree = (quarn: Quarn, { id, plateClear }: Printer) =>
  plateClear && !quarn.machines.get(id)?.run;

/** A print on its way, with what it prints: its bed as it is now. */
export function prepared(quarn: Quarn, job: Job, bed: Bed, slice: SliceSummary): Job {
  filesOf(quarn).keepSources(job.id, bed);
  const queue = { later: false, lines: [], waiting: "", waitingOnCodes: [] };
  const print = { name: bed.title, slice, totalLayers: slice.layers };
  return { ...job, ...queue, ...print, state: JobState.STARTING };
}

/** Puts a print on a printer; `changer` is what its G-code ends with. */
function send(quarn: Quarn, job: Job, printer: Printer, changer: string): void {
  const machine = quarn.machines.get(printer.id);
  const { slice, name, totalLayers: layers } = job;
  if (!slice || !machine) return;
  quarn.jobs.put({ ...job, printerId: printer.id, buildPlate: printer.buildPlate });
  const trays = traysInUse(printer, quarn.beds.get(job.bedId), slice);
  quarn.printers.put({ ...printer, trays });
  const seconds = Math.max(60, slice.estimateSeconds);
  const { material } = slice;
  begin(quarn, machine, { jobId: job.id, name, material, seconds, layers, changer });
  noteDeed(quarn);
}

/**
 * Starts every ready print that a free printer can take, in the queue's order. One that could not be
 * written down would start again after the program's next start, on the plate that it left full.
 */
export function startReady(quarn: Quarn): void {
  const kept = new Set<string>();
  let problem = "";
  for (const job of queued(quarn).ready) {
    const bed = quarn.beds.get(job.bedId);
    if (!bed) continue;
    const free = takers(quarn, bed).find((one) => isFree(quarn, one) && !kept.has(one.id));
    const isDone = isSliced(bed) && !isChanging(quarn, job, bed);
    // It starts in a moment; what comes after it would have the printer for hours.
    if (free && !isDone) kept.add(free.id);
    const slice = free && isDone && summaryFor(bed, free.model);
    if (!slice) continue;
    try {
      quarn.records.changeIfKept(() => {
        const print = prepared(quarn, job, bed, inItsFilaments(slice, bed, free));
        send(quarn, print, free, changerOf(free));
      });
    } catch (error) {
      problem = diskProblem(error);
      if (!problem) throw error;
      break;
    }
    void holdUntilKept(quarn, job.id);
  }
  const told = whyNoStart(quarn);
  if (told.value !== problem) told.value = problem;
}

/** A print that no printer got waits again, to be made from its bed as it is by then. */
function putBack(quarn: Quarn, job: Job, later: boolean): void {
  const queued = { state: JobState.QUEUED, later, printerId: "", buildPlate: undefined };
  quarn.jobs.put({ ...job, ...queued, slice: undefined, totalLayers: 0 });
  filesOf(quarn).forgetSources(job.id);
}

/** What is on its way to a printer that would not get it any more may go to another one. */
export function followSending(quarn: Quarn): void {
  for (const machine of quarn.machines.list()) {
    const { run, id } = machine;
    const job = run && isSending(run) ? quarn.jobs.get(run.jobId) : undefined;
    const printer = quarn.printers.get(id);
    // Whoever starts a print at the printer itself sees to all that.
    if (!job?.slice || !printer?.controlAllowed) continue;
    const hasFilament = holdsStill(printer, quarn.beds.get(job.bedId), job.slice);
    if (hasFilament && printer.plateClear && !takesNothing(printer)) continue;
    quarn.change(() => {
      end(quarn, machine, JobState.CANCELED, "", "");
      putBack(quarn, job, false);
    });
  }
}

/** How long somebody takes to start a print in Bambu Connect, and how long quarn waits for it. */
const BY_HAND_MS = 20_000;
const GIVE_UP_MS = 10 * 60_000;

/** The printers that somebody would pick in Bambu Connect, since they take no commands from quarn. */
export const pickable = (quarn: Quarn, job: Pick<Job, "target">): Printer[] =>
  chosenFor(quarn, job).filter(({ online, controlAllowed }) => online && !controlAllowed);

/** Prints handed to Bambu Connect show up on one of them, or are ready again. */
export function followHandedOff(quarn: Quarn): void {
  const files = filesOf(quarn);
  for (const { id, at, later = false } of files.handedOff()) {
    const job = quarn.jobs.get(id);
    const now = quarn.clock.now();
    // Where the clock was set back, nobody knows how long that was.
    const waited = at > now ? GIVE_UP_MS : (now - at) * quarn.clock.speed;
    const printer =
      job &&
      pickable(quarn, job).find((one) => isFree(quarn, one) && one.model === job.slice?.model);
    const isGone = job?.state !== JobState.STARTING;
    if (!isGone && (waited < BY_HAND_MS || (!printer && waited < GIVE_UP_MS))) continue;
    quarn.change(() => {
      files.forgetHandOff(id);
      if (isGone) return;
      if (printer) send(quarn, job, printer, "");
      else putBack(quarn, job, later);
    });
  }
}
