import { Code, ConnectError } from "@connectrpc/connect";
import { type Job, JobState } from "../../../protocol";
import { history, queue as service } from "../../server/transport";
import { isRefusal } from "../document/failure-kinds";

/** A print that left the queue with its plate, or with the parts on it. */
export interface LostPrint {
  /** Once it was queued again, what stands for it since. */
  job: Job;
  /** What stood behind it in its part of the queue. */
  behind: readonly Job[];
  /** It is queued again, though not where it stood. */
  isMisplaced?: boolean;
}

/** What waits of these plates. */
export function waitingOf(plates: readonly string[], queue: readonly Job[]): LostPrint[] {
  return queue.flatMap((job, i) => {
    if (job.state !== JobState.QUEUED || !plates.includes(job.bedId)) return [];
    return { job, behind: queue.slice(i + 1).filter(({ later }) => later === job.later) };
  });
}

/** Each may have to go back before one behind it. */
const lastFirst = (prints: readonly LostPrint[]) =>
  prints.toSorted((a, b) => a.behind.length - b.behind.length);

/** The queue as it is once prints that it does not hold are back in it. */
export function withPrints(queue: readonly Job[], prints: readonly LostPrint[]): Job[] {
  const jobs = [...queue];
  for (const { job, behind } of lastFirst(prints)) {
    const next = nextOf(behind, jobs) ?? (job.later ? undefined : jobs.find(({ later }) => later));
    jobs.splice(next ? jobs.indexOf(next) : jobs.length, 0, job);
  }
  return jobs;
}

/**
 * What stands for the first of those behind a print that is still there. Prints of a plate are counted
 * from the last, for the first go first.
 */
const nextOf = (behind: readonly Job[], now: readonly Job[]) =>
  behind
    .map((job, i) =>
      now.filter(isLike(job)).at(-1 - behind.slice(i + 1).filter(isLike(job)).length),
    )
    .find(Boolean);

/**
 * Queues those of these prints again that were taken out of the queue, where they stood. Those of the
 * same plates that are `leaving` make room for them. When it fails it can be asked again.
 */
export async function queueAgain(
  prints: readonly LostPrint[],
  leaving: readonly LostPrint[],
): Promise<void> {
  const there = await waiting();
  const known = new Set(prints.map(({ job }) => job.id));
  const plates = new Set(prints.map(({ job }) => job.bedId));
  const gone = new Set(leaving.map(({ job }) => job.id));
  for (const { id, bedId } of there)
    if (plates.has(bedId) && gone.has(id) && !known.has(id)) await cancel(id);

  const isTaken = async ({ job: { id } }: LostPrint) =>
    !there.some((job) => job.id === id) && (await wasTakenOut(id));
  const taken = await Promise.all(prints.map(isTaken));
  const lost = lastFirst(prints.filter((_, i) => taken[i]));
  const refusal = await enqueue(lost);
  const now = await waiting();
  for (const print of lost) {
    const { job } = print;
    const again = now.findLast((other) => isLike(job)(other) && !known.has(other.id));
    if (again) known.add(again.id);
    // One that has gone again meanwhile is asked for anew.
    print.job = again ?? { ...job, id: requestFor(job) };
    print.isMisplaced = again !== undefined;
  }
  await moveBack(prints, now);
  if (refusal) throw refusal;
}

/** However often it is asked for, and by however many people, a print comes back once. */
const requestFor = ({ id }: Job) => `again ${id}`;

/** Gives why one was refused. */
async function enqueue(prints: readonly LostPrint[]): Promise<unknown> {
  let refusal: unknown;
  for (const { job } of prints) {
    const { bedId, later } = job;
    try {
      await service.enqueue({ requestId: requestFor(job), bedIds: [bedId], count: 1, later });
    } catch (failure) {
      if (!isRefusal(failure)) throw failure;
      // Its plate may have been deleted again.
      if (ConnectError.from(failure).code !== Code.NotFound) refusal ??= failure;
    }
  }
  return refusal;
}

/** Moves prints that were queued again to where they stood. */
async function moveBack(prints: readonly LostPrint[], now: readonly Job[]): Promise<void> {
  const misplaced = prints.filter(({ isMisplaced }) => isMisplaced);
  const ids = misplaced.map(({ job }) => job.id);
  const others = now.filter(({ id }) => !ids.includes(id));
  const order = withPrints(others, misplaced).reverse();
  for (const [i, { id, later }] of order.entries()) {
    const print = misplaced.find(({ job }) => job.id === id);
    if (!print) continue;
    const next = order[i - 1];
    // Without one it stands at the end, where it was put.
    if (next?.later === later)
      await service.moveJob({ jobId: id, beforeJobId: next.id, later }).catch(unlessRefused);
    print.isMisplaced = false;
  }
}

/** Takes a print out of the queue, unless a printer or somebody else was quicker. */
export const cancel = (jobId: string): Promise<unknown> =>
  service.cancelJob({ jobId }).catch(unlessRefused);

function unlessRefused(failure: unknown): void {
  if (!isRefusal(failure)) throw failure;
}

/** Whether a print that does not wait any more was taken out of the queue: others are on a printer, or were. */
async function wasTakenOut(id: string): Promise<boolean> {
  try {
    const { job } = await history.getJob({ id });
    return job?.state === JobState.CANCELED && job.printerId === "";
  } catch (failure) {
    unlessRefused(failure);
    return true;
  }
}

const waiting = async () =>
  (await service.listQueue({})).jobs.filter(({ state }) => state === JobState.QUEUED);

const isLike = (one: Job) => (other: Job) => other.bedId === one.bedId && other.later === one.later;
