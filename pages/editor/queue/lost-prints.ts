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
  /** It was queued once more, though perhaps not where it stood. */
  isBack?: boolean;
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
  const jobs = [...queue];
  for (const { job, behind } of lastFirst(prints)) {
    const next = jobs.findIndex((other) => behind.some(isLike(other)));
    const end = job.later ? -1 : jobs.findIndex(({ later }) => later);
    const places = [next, end, jobs.length].filter((at) => at >= 0);
    jobs.splice(places[0] ?? 0, 0, job);
  }
  return jobs;
}

/**
 * Queues lost prints once more, where they stood. With `alone`, what waits of their plates by now
 * makes room for them; else they stay away where something does. When it fails it can be asked again.
 */
export async function queueAgain(prints: readonly LostPrint[], alone: boolean): Promise<void> {
  const ids = new Set(prints.map(({ job }) => job.id));
  const back = new Set(prints.filter(({ isBack }) => isBack).map(({ job }) => job.bedId));
  const plates = new Set(prints.map(({ job }) => job.bedId).filter((id) => !back.has(id)));
  const there = (await waiting()).filter(({ bedId }) => plates.has(bedId));
  // They may be wanted back before the server knew that they were to go.
  const stay = there.filter(({ id }) => !alone || ids.has(id)).map(({ bedId }) => bedId);
  const lost = lastFirst(prints.filter(({ job }) => !stay.includes(job.bedId)));
  for (const { id, bedId } of there)
    if (!stay.includes(bedId)) await service.cancelJob({ jobId: id });
  let refusal: unknown;
  const missing = lost.filter(({ isBack }) => !isBack);
  for (const alike of grouped(missing, ({ job }) => `${job.later} ${job.bedId}`).values()) {
    const [{ job }] = alike as [LostPrint];
    try {
      await service.enqueue({ bedIds: [job.bedId], later: job.later, count: alike.length });
      for (const print of alike) print.isBack = true;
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
  /** What stands for a print of before: a plate's are counted from the last, for the first go first. */
  const standing = (job: Job, behind: readonly Job[]) =>
    now.filter(isLike(job)).at(-1 - behind.filter(isLike(job)).length);
  for (const { job, behind } of prints) {
    const print = standing(job, behind);
    const next = behind.map((other, i) => standing(other, behind.slice(i + 1))).find(Boolean);
    if (!print || !next) continue;
    const move = { jobId: print.id, beforeJobId: next.id, later: job.later };
    await service.moveJob(move).catch((failure) => {
      // A printer may have taken it at once.
      if (!isRefusal(failure)) throw failure;
    });
  }
}

const waiting = async () =>
  (await service.listQueue({})).jobs.filter(({ state }) => state === JobState.QUEUED);

const isLike = (one: Job) => (other: Job) => other.bedId === one.bedId && other.later === one.later;
