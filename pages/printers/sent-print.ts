import { type Job, JobState } from "../../protocol";
import { live } from "../server/live.svelte";

/** The print that is on its way to a printer, which still says that it is idle. */
export function sentTo(printerId: string): Job | undefined {
  return live.queue.find((job) => job.state === JobState.STARTING && job.printerId === printerId);
}
