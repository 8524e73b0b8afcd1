import { type BedItem, type Job, JobSchema, JobState } from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { messages, plain, type Table } from "../records";

const KEPT_MS = 24 * 3_600_000;

/** What waited of beds that were deleted or emptied since; `endedAt` says when that was. */
export const setAside: (quarn: Quarn) => Table<Job> = once((quarn) =>
  quarn.records.table("prints set aside", messages(JobSchema)),
);

/** What lay on a bed until one of its prints was set aside, or until other parts took the place of all. */
interface PartsThen {
  /** The print's. */
  id: string;
  parts: string[];
}

/** One that is cut and pasted gets another id, and is still of the same part in the library. */
const partOf = ({ id, entryId }: BedItem) => entryId || id;

/**
 * Has the waiting prints of a bed go with the parts on it, and come back with any of these, but not with
 * others. Their places are kept for them.
 */
export function followParts(quarn: Quarn): void {
  const { beds, jobs, records } = quarn;
  const aside = setAside(quarn);
  const partsThen: Table<PartsThen> = records.table("parts of prints set aside", plain());

  const follow = (bedId: string, before: readonly BedItem[]) => {
    const items = beds.get(bedId)?.items ?? [];
    const waiting = jobs.by("bedId", bedId).filter(({ state }) => state === JobState.QUEUED);
    const known = new Set(before.map(({ id }) => id));
    // One save may bring other parts in the place of all, and be undone in two, with the bed empty between.
    if (known.size > 0 && !items.some(({ id }) => known.has(id)))
      for (const { id } of waiting) {
        const earlier = partsThen.get(id)?.parts ?? [];
        partsThen.put({ id, parts: [...earlier, ...before.map(partOf)] });
      }
    if (items.length === 0) {
      const endedAt = BigInt(quarn.clock.now());
      for (const job of waiting) {
        jobs.delete(job.id);
        aside.put({ ...job, endedAt });
      }
    }
    // What was queued anew since would print twice.
    if (waiting.length > 0) return;
    const came = new Set(items.filter(({ id }) => !known.has(id)).map(partOf));
    const back = aside
      .by("bedId", bedId)
      .filter(({ id }) => partsThen.get(id)?.parts.some((part) => came.has(part)));
    // Of those that went at several times, the last had taken the place of the others.
    const [last] = back.toSorted((a, b) => Number(b.endedAt - a.endedAt));
    for (const job of back.filter(({ endedAt }) => endedAt === last?.endedAt)) {
      aside.delete(job.id);
      partsThen.delete(job.id);
      jobs.put({ ...job, endedAt: 0n });
    }
  };

  records.follow((touched) => {
    const now = BigInt(quarn.clock.now());
    for (const { id, endedAt } of aside.list()) if (now - endedAt > KEPT_MS) aside.delete(id);
    for (const { id } of partsThen.list())
      if (!aside.has(id) && jobs.get(id)?.state !== JobState.QUEUED) partsThen.delete(id);
    // Once a print of a bed was taken off or has begun, nobody expects an earlier one back.
    for (const { now, was } of touched.of(jobs))
      if (was?.state === JobState.QUEUED && now?.state !== JobState.QUEUED)
        for (const { id } of aside.by("bedId", was.bedId)) partsThen.delete(id);
    for (const { now, was } of touched.of(beds)) follow((now ?? was)?.id ?? "", was?.items ?? []);
  });
  // Earlier versions left the prints of an emptied bed in the queue.
  quarn.change(() => {
    for (const { bedId } of jobs.by("state", JobState.QUEUED)) follow(bedId, []);
  });
}
