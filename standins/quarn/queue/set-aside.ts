import { type Job, JobSchema, JobState } from "../../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { messages, type Table } from "../records";

const KEPT_MS = 24 * 3_600_000;

/** What waited of beds that were deleted or emptied since; `endedAt` says when that was. */
export const setAside: (quarn: Quarn) => Table<Job> = once((quarn) =>
  quarn.records.table("prints set aside", messages(JobSchema)),
);

/** Has the waiting prints of a bed go and come with the parts on it. Their places are kept for them. */
export function followParts(quarn: Quarn): void {
  const { beds, jobs } = quarn;
  const aside = setAside(quarn);
  const follow = (ids: Iterable<string>) => {
    const now = BigInt(quarn.clock.now());
    for (const { id, endedAt } of aside.list()) if (now - endedAt > KEPT_MS) aside.delete(id);
    for (const bedId of ids) {
      const isFilled = Boolean(beds.get(bedId)?.items.length);
      const [from, to, endedAt] = isFilled ? [aside, jobs, 0n] : [jobs, aside, now];
      for (const job of from.by("bedId", bedId)) {
        if (job.state !== JobState.QUEUED) continue;
        from.delete(job.id);
        to.put({ ...job, endedAt });
      }
    }
  };
  quarn.records.follow((touched) =>
    follow(touched.of(beds).map(({ now, was }) => (now ?? was)?.id ?? "")),
  );
  // Earlier versions left the prints of an emptied bed in the queue.
  quarn.change(() => follow(jobs.by("state", JobState.QUEUED).map(({ bedId }) => bedId)));
}
