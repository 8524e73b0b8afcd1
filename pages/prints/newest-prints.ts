import type { Job, JobState } from "../../protocol";
import { newest, type Page } from "../server/newest";
import { history } from "../server/transport";

/** Which prints of the history are meant; what is left out means any. */
export interface JobFilter {
  printerId?: string;
  /** A part of the library. */
  entryId?: string;
  states?: JobState[];
  text?: string;
}

export function newestPrints(filter: JobFilter, count: number): Promise<Page<Job>> {
  return newest(count, async (before, limit) => {
    const { jobs, nextBefore } = await history.listJobs({ ...filter, limit, before });
    return { items: jobs, next: nextBefore };
  });
}
