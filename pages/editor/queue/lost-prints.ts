import { Code, ConnectError } from "@connectrpc/connect";
import { grouped } from "../../../engine/grouped";
import { type Job, JobState } from "../../../protocol";
import { queue as service } from "../../server/transport";
import { isRefusal } from "../document/failure-kinds";

/** A print that left the queue with its plate, or with the parts on it. */
export interface LostPrint {
  job: Job;
  /** What stood behind it in its part of the queue. */
  behind: readonly Job[];
  /** With which it was asked to be queued once more: it may be by now, though not where it stood. */
  requestId?: string;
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

/** The queue as it is once lost prints are back in it. */
export function withPrints(queue: readonly Job[], prints: readonly LostPrint[]): Job[] {
  // Some may be in it already, though not where they stood.
  const back = new Set(prints.map(({ job }) => job.bedId));
  const jobs = queue.filter(({ bedId, state }) => state !== JobState.QUEUED || !back.has(bedId));
  for (const { job, behind } of lastFirst(prints)) {
    const next = nextOf(behind, jobs) ?? (job.later ? undefined : jobs.find(({ later }) => later));
    jobs.splice(next ? jobs.indexOf(next) : jobs.length, 0, job);
  }
  return jobs;
}

/** What stands for a print of before: a plate's are counted from the last, for the first go first. */
const standing = (job: Job, behind: readonly Job[], now: readonly Job[]) =>
  now.filter(isLike(job)).at(-1 - behind.filter(isLike(job)).length);

/** What stands for the first of those behind a print that is still there. */
const nextOf = (behind: readonly Job[], now: readonly Job[]) =>
  behind.map((job, i) => standing(job, behind.slice(i + 1), now)).find(Boolean);

/**
 * Queues lost prints once more, where they stood. With `alone`, what waits of their plates by now
 * makes room for them; else they stay away where something does. When it fails it can be asked again.
 */
export async function queueAgain(prints: readonly LostPrint[], alone: boolean): Promise<void> {
  const ids = new Set(prints.map(({ job }) => job.id));
  const asked = new Set(prints.filter(({ requestId }) => requestId).map(({ job }) => job.bedId));
  const plates = new Set(prints.map(({ job }) => job.bedId).filter((id) => !asked.has(id)));
  const there = (await waiting()).filter(({ bedId }) => plates.has(bedId));
  // They may be wanted back before the server knew that they were to go.
  const stay = there.filter(({ id }) => !alone || ids.has(id)).map(({ bedId }) => bedId);
  const lost = lastFirst(prints.filter(({ job }) => !stay.includes(job.bedId)));
  for (const { id, bedId } of there)
    if (!stay.includes(bedId)) await service.cancelJob({ jobId: id }).catch(unlessGone);
  let refusal: unknown;
  for (const alike of grouped(lost, ({ job }) => `${job.later} ${job.bedId}`).values()) {
    const [{ job, requestId = crypto.randomUUID() }] = alike as [LostPrint];
    for (const print of alike) print.requestId = requestId;
    const { bedId, later } = job;
    try {
      await service.enqueue({ requestId, bedIds: [bedId], later, count: alike.length });
    } catch (failure) {
      if (!isRefusal(failure)) throw failure;
      // Its plate may have been deleted again.
      if (ConnectError.from(failure).code !== Code.NotFound) refusal ??= failure;
    }
  }
  await moveBack(lost);
  if (refusal) throw refusal;
}

/** Moves prints that were queued once more to where they stood. */
async function moveBack(prints: readonly LostPrint[]): Promise<void> {
  const now = await waiting();
  for (const { job, behind } of prints) {
    const print = standing(job, behind, now);
    const next = nextOf(behind, now);
    if (!print || !next) continue;
    const move = { jobId: print.id, beforeJobId: next.id, later: job.later };
    await service.moveJob(move).catch((failure) => {
      // A printer may have taken it at once.
      if (!isRefusal(failure)) throw failure;
    });
  }
}

/** A plate may have been deleted again, with its prints. */
function unlessGone(failure: unknown): void {
  if (ConnectError.from(failure).code !== Code.NotFound) throw failure;
}

const waiting = async () =>
  (await service.listQueue({})).jobs.filter(({ state }) => state === JobState.QUEUED);

const isLike = (one: Job) => (other: Job) => other.bedId === one.bedId && other.later === one.later;
