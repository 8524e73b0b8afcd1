import { type Job, JobState } from "../../../protocol";

/** A bed in the queue, by the first print that waits of it. */
export interface QueuePlace {
  bedId: string;
  jobId: string;
  later: boolean;
}

interface QueueMove {
  jobId: string;
  /** The print that it then stands before; empty for the end of its part of the queue. */
  before: string;
  later: boolean;
}

/** The queue as an order of beds. */
export function queueOrder(jobs: readonly Job[]): QueuePlace[] {
  const places = new Map<string, QueuePlace>();
  for (const { id, bedId, state, later } of jobs) {
    if (state !== JobState.QUEUED || !bedId || places.has(bedId)) continue;
    places.set(bedId, { bedId, jobId: id, later });
  }
  return [...places.values()];
}

/** The move that gives a bed another number, counted from 1; none when it stands there. */
export function placedAt(
  order: readonly QueuePlace[],
  bedId: string,
  number: number,
): QueueMove | undefined {
  const from = order.findIndex((place) => place.bedId === bedId);
  const own = order[from];
  if (!own || !Number.isFinite(number)) return undefined;
  const to = Math.min(Math.max(Math.round(number), 1), order.length) - 1;
  if (to === from) return undefined;
  const others = order.toSpliced(from, 1);
  const next = others[to];
  const previous = others[to - 1];
  const { jobId } = own;
  if (!next) return { jobId, before: "", later: (previous ?? own).later };
  // Where Ready meets Later, it stays in its own part.
  if (next.later && previous && !previous.later && !own.later)
    return { jobId, before: "", later: false };
  return { jobId, before: next.jobId, later: next.later };
}
