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

/** Writes a print's note. An answer that was on its way by then does not bring the old one back. */
export async function writeNote(
  reader: Reader<GetJobResponse>,
  id: string,
  note: string,
): Promise<void> {
  await history.setJobNote({ id, note });
  const noted = (answer: GetJobResponse) => ({
    ...answer,
    job: answer.job && { ...answer.job, note },
  });
  void reader.change(noted, async () => {});
}
