import { grouped } from "../../../engine/grouped";
import { type Job, JobState } from "../../../protocol";
import { live } from "../../server/live.svelte";
import { queue as service } from "../../server/transport";
import { isRefusal } from "../document/failure-kinds";

/** A print that left the queue with its plate, or with the parts on it. */
export interface LostPrint {
  job: Job;
  /** What stood behind it in its part of the queue. */
  behind: readonly Job[];
}

/** What waits of these plates, the last first: each may have to go back before the one behind it. */
export function waitingOf(plates: readonly string[], queue: readonly Job[]): LostPrint[] {
  const prints = queue.flatMap((job, i) => {
    if (job.state !== JobState.QUEUED || !plates.includes(job.bedId)) return [];
    return { job, behind: queue.slice(i + 1).filter(({ later }) => later === job.later) };
  });
  return prints.reverse();
}

/**
 * Queues lost prints once more, where they stood. With `alone`, what waits of their plates by now
 * makes room for them; else they stay away where something does.
 */
export async function queueAgain(prints: readonly LostPrint[], alone: boolean): Promise<void> {
  await live.refreshQueue();
  const ids = new Set(prints.map(({ job }) => job.id));
  const plates = prints.map(({ job }) => job.bedId);
  const there = waitingOf(plates, live.queue).map(({ job }) => job);
  // They may be wanted back before the server knew that they were to go.
  const stay = there.filter(({ id }) => !alone || ids.has(id)).map(({ bedId }) => bedId);
  const lost = prints.filter(({ job }) => !stay.includes(job.bedId));
  for (const { id, bedId } of there)
    if (!stay.includes(bedId)) await service.cancelJob({ jobId: id });
  for (const alike of grouped(lost, ({ job }) => `${job.later} ${job.bedId}`).values()) {
    const [{ job }] = alike as [LostPrint];
    await service.enqueue({ bedIds: [job.bedId], later: job.later, count: alike.length });
  }
  await live.refreshQueue();
  for (const move of movesBack(lost, live.queue)) {
    await service.moveJob(move).catch((failure) => {
      // A printer may have taken it at once.
      if (!isRefusal(failure)) throw failure;
    });
  }
}

/** The moves that give lost prints their places, now that they are queued again. */
function movesBack(lost: readonly LostPrint[], queue: readonly Job[]) {
  const plates = new Set(lost.map(({ job }) => job.bedId));
  const waiting = queue.filter(({ state }) => state === JobState.QUEUED);
  const coming = waiting.filter(({ bedId }) => plates.has(bedId));
  const placed = waiting.filter(({ bedId }) => !plates.has(bedId));
  return lost.flatMap(({ job, behind }) => {
    const at = coming.findLastIndex(isLike(job));
    const [now] = at < 0 ? [] : coming.splice(at, 1);
    if (!now) return [];
    const next = firstThere(behind, placed);
    placed.splice(next ? placed.indexOf(next) : placed.length, 0, now);
    return next ? { jobId: now.id, beforeJobId: next.id, later: now.later } : [];
  });
}

const isLike = (one: Job) => (other: Job) => other.bedId === one.bedId && other.later === one.later;

/** The first of these prints that waits, though it may have been queued again since. */
function firstThere(prints: readonly Job[], waiting: readonly Job[]): Job | undefined {
  for (const [i, print] of prints.entries()) {
    const behind = prints.slice(i + 1).filter(isLike(print)).length;
    const now = waiting.filter(isLike(print)).at(-1 - behind);
    if (now) return now;
  }
  return undefined;
}
