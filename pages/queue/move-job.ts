import type { Job } from "../../protocol";
import { live } from "../server/live.svelte";
import { queue } from "../server/transport";

/** Moves go one after another: sent together, an earlier one may come last and undo a later one. */
let moves: Promise<unknown> = Promise.resolve();

/**
 * Moves a print before another one, or with an empty `before` to the end of its group. It shows at
 * once; a refusal takes it back and is passed on.
 */
export function moveJob(jobId: string, before: string, later: boolean): Promise<void> {
  return live.changeQueue(
    (jobs) => moved(jobs, jobId, before, later),
    () => {
      const sent = moves.then(() => queue.moveJob({ jobId, beforeJobId: before, later }));
      moves = sent.catch(() => {});
      return sent;
    },
  );
}

/**
 * The queue with a print moved before another one, or to the end of its group. The queue is one
 * order: the prints being sent, then those ready, then those kept for later.
 */
function moved(jobs: Job[], id: string, before: string, later: boolean): Job[] {
  const job = jobs.find((other) => other.id === id);
  if (!job) return jobs;
  const others = jobs.filter((other) => other !== job);
  // Kept for later, it stands in no printer's line.
  const placed = later ? { ...job, later, lines: [] } : { ...job, later };
  let place = before ? others.findIndex((other) => other.id === before) : -1;
  if (place < 0 && !later) place = others.findIndex((other) => other.later);
  return others.toSpliced(place < 0 ? others.length : place, 0, placed);
}
