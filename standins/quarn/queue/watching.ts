// While a print runs, its camera pictures are kept and looked at; afterwards there is a film of it.
import { randomBytes } from "node:crypto";
import { create } from "@bufbuild/protobuf";
import {
  JobCheckSchema,
  JobFrameSchema,
  JobState,
  PrintCheckSchema,
  type SliceSummary,
  type Timelapse,
  TimelapseSchema,
  Verdict,
} from "../../../protocol";
import { cameraPicture, growing } from "../printers/camera";
import type { Machine } from "../printers/machines";
import type { Quarn } from "../quarn";
import { visionOf } from "../settings/settings";
import { filesOf } from "./prints-kept";
import { film } from "./timelapse";

/** How often a print is looked at unless the person said otherwise, in seconds. */
const USUAL_SECONDS = 600;

/** However fast time runs, a picture takes a moment. */
const LEAST_MS = 1500;

/**
 * Goes on each check that a look makes; with vision off there is no check and so no cost.
 */
export const LOOK_COST = 0.0011;

export const LOOKS_FINE = [
  "The walls are even and the parts sit firmly on the plate.",
  "The layers are clean, with no strings between the parts.",
  "It matches the expected plate at this layer.",
  "The corners lie flat and nothing has come loose.",
];

/** When each print was last looked at, in seconds of its own work and by the clock. */
type Looked = Map<string, { done: number; at: number }>;

/**
 * Layer and percent are those of the moment the look fell due, even if the print has moved on by
 * the time the picture is there.
 */
async function look(quarn: Quarn, { id, run }: Machine, layer: number, percent: number) {
  const picture = await cameraPicture(quarn, id);
  const job = quarn.jobs.get(run?.jobId ?? "");
  if (!picture || !job) return;
  const sha256 = await quarn.blobs.put(picture);
  // A change must not await, so the picture is fetched and stored before it.
  quarn.change(() => {
    const printer = quarn.printers.get(id);
    // While the picture was awaited the printer may have ended this print or begun another, which
    // must not get its frame.
    if (printer?.current?.jobId !== job.id) return;
    const at = BigInt(quarn.clock.now());
    const frame = create(JobFrameSchema, { sha256, at, layer, percent });
    if (visionOf(quarn).off) {
      filesOf(quarn).addPicture(job.id, frame);
      return;
    }
    // The same percent gives the same sentence: at 42, 42 % 4 is 2, the third one.
    const reason = LOOKS_FINE[percent % LOOKS_FINE.length];
    const check = create(JobCheckSchema, {
      id: randomBytes(6).toString("hex"),
      at,
      verdict: Verdict.OK,
      reason,
      cost: LOOK_COST,
      frameSha256: sha256,
      expectedSha256: job.slice?.thumbnailSha256,
      layer,
    });
    filesOf(quarn).addPicture(job.id, frame, check);
    const seen = create(PrintCheckSchema, { verdict: Verdict.OK, reason });
    quarn.printers.put({ ...printer, current: { ...printer.current, check: seen } });
  });
}

/** The film the printer recorded, from the first layer to the last that it printed. */
export async function filmOf(
  quarn: Quarn,
  slice: SliceSummary,
  name: string,
  percent: number,
): Promise<Timelapse> {
  const size = { width: 160, height: 90 };
  const frames = await growing(quarn, slice, { count: 16, ...size, done: percent / 100 });
  const bytes = film(size.width, size.height, frames);
  return create(TimelapseSchema, {
    sha256: await quarn.blobs.put(bytes),
    name: `${name}.avi`,
    size: BigInt(bytes.length),
    printerPath: `/timelapse/${name}.avi`,
  });
}

/**
 * A print that has no slice or is still at 0 percent gets no film.
 */
async function record(quarn: Quarn, jobId: string): Promise<void> {
  const job = quarn.jobs.get(jobId);
  if (!job?.slice || !job.percent) return;
  const timelapse = await filmOf(quarn, job.slice, job.name, job.percent);
  // Making the film takes a while, so the job is read again: changes made meanwhile are kept, and
  // a deleted job does not come back.
  const now = quarn.jobs.get(jobId);
  if (now) quarn.jobs.put({ ...now, timelapse });
}

/**
 * Looks at running prints when they are due, and has a film made once a print's run is gone from
 * its machine.
 */
export function watchPrints(quarn: Quarn): void {
  const looked: Looked = new Map();
  const complain = (error: unknown) => quarn.isClosed || console.error(`watching: ${error}`);
  quarn.every(1000, () => {
    const running = new Set<string>();
    for (const machine of quarn.machines.list()) {
      const { id, run } = machine;
      const printer = quarn.printers.get(id);
      if (!run?.jobId || !printer) continue;
      // Noted ahead of the checks below, so that a print which is not due or not printing just now
      // is not taken for an ended one.
      running.add(run.jobId);
      const job = quarn.jobs.get(run.jobId);
      // A print seen for the first time counts from now, so its first look comes a whole interval
      // later.
      const last = looked.get(run.jobId) ?? { done: run.done, at: quarn.clock.now() };
      looked.set(run.jobId, last);
      const every = visionOf(quarn).checkEverySeconds || USUAL_SECONDS;
      const { layer = 0, percent = 0 } = printer.current ?? {};
      // With 600 seconds between looks and the last at 1200 seconds of work, the next is due at
      // 1800, but not until LEAST_MS has also passed by the clock.
      const isDue = run.done - last.done >= every && quarn.clock.now() - last.at >= LEAST_MS;
      if (job?.state !== JobState.PRINTING || !layer || !isDue) continue;
      // Set before the picture arrives, or the next turns would start more looks meanwhile. A look
      // that fails is therefore not repeated until the next interval.
      looked.set(run.jobId, { done: run.done, at: quarn.clock.now() });
      look(quarn, machine, layer, percent).catch(complain);
    }
    for (const jobId of looked.keys()) {
      if (running.has(jobId)) continue;
      // Forgotten before the film is made, so the next turn does not ask for it again.
      looked.delete(jobId);
      record(quarn, jobId).catch(complain);
    }
  });
}
