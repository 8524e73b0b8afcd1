import type { GetJobResponse } from "../../protocol/gen/quarn/v1/quarn_pb";
import { type Reader, read } from "../data/read.svelte";
import { history } from "../data/transport";

/** Follows one print's record, which every place that shows this print shares. */
export function readJob(id: () => string): Reader<GetJobResponse> {
  return read(
    () => {
      const jobId = id();
      return jobId ? { key: `job/${jobId}`, load: () => history.getJob({ id: jobId }) } : undefined;
    },
    { streamed: false },
  );
}
