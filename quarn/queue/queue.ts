import { randomBytes } from "node:crypto";
import { create } from "@bufbuild/protobuf";
import { Code } from "@connectrpc/connect";
import { type Bed, type Job, JobSchema, JobState } from "../../protocol";
import { giveUp } from "../printers/prints";
import type { Quarn } from "../quarn";
import { found, invalid, refusal } from "../refusals";
import { place, queued } from "./order";
import { filesOf } from "./prints-kept";

const ENDED = new Set([JobState.SUCCEEDED, JobState.FAILED, JobState.CANCELED]);

export const isOver = ({ state }: Job) => ENDED.has(state);

function newJob(quarn: Quarn, bed: Bed, later: boolean, attempt = 1): Job {
  return quarn.jobs.put(
    create(JobSchema, {
      id: randomBytes(8).toString("hex"),
      name: bed.title,
      state: JobState.QUEUED,
      bedId: bed.id,
      target: bed.target,
      later,
      queuedAt: BigInt(quarn.clock.now()),
      attempt,
    }),
  );
}

/** The bed, when there is something on it to print. */
export function printable(quarn: Quarn, id: string): Bed {
  const bed = found(quarn.beds.get(id), "the bed");
  if (!bed.items.length) throw refusal(`${bed.title} has no parts on it`);
  return bed;
}

/** Queues each bed `count` times: first or last of those ready, or last of those for later. */
export function enqueue(
  quarn: Quarn,
  {
    bedIds,
    count,
    later,
    front,
  }: { bedIds: string[]; count: number; later: boolean; front: boolean },
): Job[] {
  if (!bedIds.length) throw invalid("Say which beds to print");
  if (count < 0 || count > 100) throw invalid("A bed can be queued up to 100 times at once");
  const beds = bedIds.flatMap((id) => Array(count || 1).fill(printable(quarn, id)) as Bed[]);
  return quarn.change(() => {
    const first = front && !later ? queued(quarn).ready[0]?.id : undefined;
    const jobs = beds.map((bed) => newJob(quarn, bed, later));
    place(quarn, jobs, first);
    return jobs;
  });
}

/** Somebody else may have taken it off while it still showed. */
function inQueue(quarn: Quarn, id: string): Job {
  const job = quarn.jobs.get(id);
  if (!job) throw refusal("That print is not in the queue any more", Code.NotFound);
  return job;
}

export function move(quarn: Quarn, id: string, before: string, later: boolean): void {
  const job = inQueue(quarn, id);
  if (job.state !== JobState.QUEUED) throw refusal(`${job.name} is under way already`);
  if (before === id) return;
  // It would be back among the others in a moment.
  if (job.later && !later) printable(quarn, job.bedId);
  place(quarn, [quarn.jobs.put({ ...job, later })], before);
}

export function cancel(quarn: Quarn, id: string): void {
  const job = inQueue(quarn, id);
  if (job.state !== JobState.QUEUED)
    throw refusal(`${job.name} is under way already: stop it at its printer`);
  quarn.jobs.delete(id);
}

const LOOK_MS = 60_000;
const KEEP_MS = 10 * 60_000;
const DAY_MS = 24 * 3_600_000;

/**
 * What has had no parts, or no bed, for ten minutes is kept for later, as it would start with whatever is
 * put there next. After a day it is taken off: until then, undo may bring these back.
 */
export function followBare(quarn: Quarn): void {
  const bareSince = quarn.note<Record<string, number>>("bare since", {});
  const look = () => {
    const now = quarn.clock.now();
    const known = bareSince.value;
    const gone: Record<string, number> = {};
    for (const job of quarn.jobs.by("state", JobState.QUEUED)) {
      const bed = quarn.beds.get(job.bedId);
      if (bed?.items.length) continue;
      if (!bed) gone[job.id] = known[job.id] ?? now;
      const bareFor = now - (gone[job.id] ?? Number(bed?.updatedAt));
      // Where the clock was set back, nobody knows how long that was.
      const isLong = bareFor < 0 || bareFor > KEEP_MS;
      if (bareFor > DAY_MS) quarn.jobs.delete(job.id);
      else if (isLong && !job.later) quarn.jobs.put({ ...job, later: true });
    }
    bareSince.value = gone;
  };
  look();
  quarn.every(LOOK_MS, look);
}

/** Records that a print failed, whatever its printer said; whether it was queued again. */
export function markFailed(
  quarn: Quarn,
  id: string,
  why: string,
  retry: boolean,
  by: string,
): boolean {
  const asked = found(quarn.jobs.get(id), "the print");
  // Two people would have it printed again twice.
  if (asked.state === JobState.FAILED && asked.endedBy !== "the printer")
    throw refusal(`${asked.name} was marked failed already`);
  return quarn.change(() => {
    if (!isOver(asked) && asked.printerId) giveUp(quarn, asked.printerId, by, why);
    const job = found(quarn.jobs.get(id), "the print");
    if (!isOver(job)) throw refusal(`${job.name} is not over yet`);
    const failure = why.trim() || job.failure || "marked failed";
    quarn.jobs.put({ ...job, state: JobState.FAILED, failure, endedBy: by });
    const bed = quarn.beds.get(job.bedId);
    if (!retry || !bed?.items.length) return false;
    const first = queued(quarn).ready[0]?.id;
    const again = newJob(quarn, bed, false, job.attempt + 1);
    filesOf(quarn).isRetryOf(again.id, id);
    place(quarn, [again], first);
    return true;
  });
}
