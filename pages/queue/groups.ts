import { type Bed, type Job, JobState } from "../../protocol";
import type { Ends } from "./plan-words";

interface QueueGroups {
  /** Being sent to a printer. */
  starting: Job[];
  ready: Job[];
  later: Job[];
}

export function groupsOf(queue: Job[]): QueueGroups {
  const queued = queue.filter(({ state }) => state === JobState.QUEUED);
  return {
    starting: queue.filter(({ state }) => state === JobState.STARTING),
    ready: queued.filter(({ later }) => !later),
    later: queued.filter(({ later }) => later),
  };
}

/** A print that can be listed, for its bed is known. */
export interface Listed {
  id: string;
  job: Job;
  bed: Bed;
}

export function listed(jobs: Job[], beds: Map<string, Bed>): Listed[] {
  return jobs.flatMap((job) => {
    const bed = beds.get(job.bedId);
    return bed ? { id: job.id, job, bed } : [];
  });
}

/** How much is queued; empty when nothing is. */
export function countWords({ ready, later }: QueueGroups): string {
  if (ready.length + later.length === 0) return "";
  const words = ready.length > 0 ? `${ready.length} ready` : "Nothing ready";
  return later.length > 0 ? `${words} · ${later.length} later` : words;
}

/** How much is queued, and when it will be done. */
export function subtitleOf(groups: QueueGroups, ends: Ends | undefined): string {
  const words = countWords(groups);
  if (groups.ready.length === 0 || !ends) return words;
  if (!ends.when)
    return `${words}, done ${ends.paused ? "some time after the paused print" : "once its slicing is"}`;
  const but = ends.stuck > 0 ? `, but for ${ends.stuck} that no printer can take` : "";
  return `${words}, done at ${ends.when}${ends.more ? " or later" : ""}${but}`;
}

/** Where queued beds are arranged together, each with the others of its set; empty for none. */
export function arrangeRoute(beds: readonly Bed[]): string {
  const [first] = beds;
  if (!first) return "";
  const sets = new Set(beds.map(({ groupId }) => groupId));
  return `/bed/${first.id}?view=${[...sets].join(",")}&arrange=queue`;
}
