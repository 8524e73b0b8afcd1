import type { Job } from "../../protocol";

/**
 * The queue with a print moved before another one, or to the end of its part. The queue is one
 * order: the prints being sent, then those ready, then those kept for later.
 */
export function moved(jobs: Job[], id: string, before: string, later: boolean): Job[] {
  const job = jobs.find((other) => other.id === id);
  if (!job) return jobs;
  const others = jobs.filter((other) => other !== job);
  // Kept for later, it stands in no printer's line.
  const placed = later ? { ...job, later, lines: [] } : { ...job, later };
  let place = before ? others.findIndex((other) => other.id === before) : -1;
  if (place < 0 && !later) place = others.findIndex((other) => other.later);
  return others.toSpliced(place < 0 ? others.length : place, 0, placed);
}
