import { type Bed, type BedItem, type Job, JobState, type Printer } from "../../../protocol";
import { begin } from "../printers/prints";
import type { Quarn } from "../quarn";
import { fillingOf } from "../slicer/presets";
import { inItsColors, isSliced, summaryFor, traysInUse } from "./fit";
import { queued } from "./order";
import { filesOf } from "./prints-kept";
import { chosenFor, takers } from "./standing";

/** How high a part's box stands as the part is turned. */
function heightOf({ mesh, rotation }: BedItem): number {
  const { x = 0, y = 0, z = 0 } = mesh ?? {};
  const turn = { x: 0, y: 0, z: 0, w: 1, ...rotation };
  return (
    Math.abs(2 * (turn.x * turn.z - turn.w * turn.y)) * x +
    Math.abs(2 * (turn.y * turn.z + turn.w * turn.x)) * y +
    Math.abs(1 - 2 * (turn.x ** 2 + turn.y ** 2)) * z
  );
}

/** How many layers a bed prints in, by its highest part. */
export function layersOf(bed: Bed): number {
  const height = Math.max(1, ...bed.items.map(heightOf));
  return Math.ceil(height / fillingOf(bed).layer - 0.001);
}

const isFree = (quarn: Quarn, { id, plateClear }: Printer) =>
  plateClear && !quarn.machines.get(id)?.run;

/** Sends a print to a printer. */
export function send(quarn: Quarn, job: Job, bed: Bed, printer: Printer): void {
  const sliced = summaryFor(bed, printer.model) ?? bed.summary;
  const slice = sliced && inItsColors(sliced, bed, printer);
  const machine = quarn.machines.get(printer.id);
  if (!slice || !machine) return;
  quarn.change(() => {
    quarn.jobs.put({
      ...job,
      state: JobState.STARTING,
      printerId: printer.id,
      later: false,
      lines: [],
      waiting: "",
      waitingOnCodes: [],
      name: bed.title,
      slice,
      buildPlate: printer.buildPlate,
    });
    filesOf(quarn).keepSources(job.id, bed);
    quarn.printers.put({ ...printer, trays: traysInUse(printer, bed, slice) });
    begin(quarn, machine, {
      jobId: job.id,
      name: bed.title,
      material: slice.material,
      seconds: Math.max(60, slice.estimateSeconds),
      layers: layersOf(bed),
    });
  });
}

/** Starts every ready print that a free printer can take, in the queue's order. */
export function startReady(quarn: Quarn): void {
  for (const job of queued(quarn).ready) {
    const bed = quarn.beds.get(job.bedId);
    if (!bed || !isSliced(bed)) continue;
    const free = takers(quarn, bed).find((printer) => isFree(quarn, printer));
    if (free) send(quarn, job, bed, free);
  }
}

/** How long somebody takes to start a print in Bambu Connect, and how long quarn waits for it. */
const BY_HAND_MS = 20_000;
const GIVE_UP_MS = 10 * 60_000;

/** Prints handed to Bambu Connect show up on a printer that takes no commands from quarn. */
export function followHandedOff(quarn: Quarn): void {
  for (const { id, at } of filesOf(quarn).handedOff()) {
    const job = quarn.jobs.get(id);
    const bed = quarn.beds.get(job?.bedId ?? "");
    const waited = (quarn.clock.now() - at) * quarn.clock.speed;
    if (waited < BY_HAND_MS) continue;
    const printer = chosenFor(quarn, { target: job?.target }).find(
      ({ online, controlAllowed }) => online && !controlAllowed,
    );
    if (!job || !bed || job.state !== JobState.STARTING) filesOf(quarn).forgetHandOff(id);
    else if (printer && !quarn.machines.get(printer.id)?.run) {
      filesOf(quarn).forgetHandOff(id);
      send(quarn, job, bed, printer);
    } else if (waited > GIVE_UP_MS) {
      filesOf(quarn).forgetHandOff(id);
      quarn.jobs.put({ ...job, state: JobState.QUEUED });
    }
  }
}
