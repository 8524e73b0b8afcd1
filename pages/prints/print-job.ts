import type { GetJobResponse } from "../../protocol";
import { type Reader, type ReadOptions, read } from "../server/read.svelte";
import { history } from "../server/transport";

/** Follows one print's record, which every place that shows this print shares. */
export function readJob(
  id: () => string,
  options: ReadOptions = { streamed: false },
): Reader<GetJobResponse> {
  return read(() => {
    const jobId = id();
    return jobId ? { key: `job/${jobId}`, load: () => history.getJob({ id: jobId }) } : undefined;
  }, options);
}
