import type { Bed, Job } from "../../protocol";
import { JobState, SliceState } from "../../protocol";
import { bedEstimate, filamentWords } from "../beds/bed-words";
import { dateTime, plural, unbroken } from "../data/formats";
import { groupsOf } from "./groups";

export function isSent({ state }: Job): boolean {
  return state === JobState.STARTING;
}

/** What a queued print is, in one line. */
export function factsLine(job: Job, bed: Bed): string {
  const sliced = bed.sliceState === SliceState.READY;
  return [
    plural(bed.items.length, "part"),
    sliced && filamentWords(bed, bedEstimate(bed).weight),
    `queued ${unbroken(dateTime(job.queuedAt))}`,
    !isSent(job) && job.waiting,
  ]
    .filter(Boolean)
    .join(" · ");
}

/** A printer by its id, or a word such as "Any printer". */
interface Where {
  id?: string;
  name: string;
  gone?: boolean;
}

/** Where a print may print. `nameOf` is missing until the printers are known. */
export function whereOf(
  { printerId, target }: Pick<Job, "printerId" | "target">,
  nameOf: ((id: string) => string | undefined) | undefined,
): Where[] {
  const ids = printerId ? [printerId] : (target?.printerIds ?? []);
  if (ids.length > 0) {
    if (!nameOf) return [];
    return ids.map((id) => ({
      id,
      name: nameOf(id) ?? "A printer",
      gone: nameOf(id) === undefined,
    }));
  }
  if (target?.model) return [{ name: `Any ${target.model}` }];
  return target?.any ? [{ name: "Any printer" }] : [];
}

/** Where a print that was moved stands now: among how many, and under which heading if under another. */
export function placeWords(queue: Job[], id: string, title: string, wasLater: boolean): string {
  const { ready, later } = groupsOf(queue);
  const isLater = later.some((job) => job.id === id);
  const group = isLater ? later : ready;
  const place = `${title} ${group.findIndex((job) => job.id === id) + 1} of ${group.length}`;
  return isLater === wasLater ? place : `${isLater ? "Later" : "Ready"}: ${place}`;
}

/** What clearing the codes of these printers means. */
export function clearWords(names: string[]): string {
  const report = names.length > 1 ? "they report" : "it reports";
  return `Prints start on ${names.join(" and ")} anyway. A code ${report} later blocks again.`;
}
