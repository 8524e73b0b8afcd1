import { type Job, JobState } from "../../../protocol";
import type { Quarn } from "../quarn";

const orderOf = (quarn: Quarn) => quarn.note<string[]>("queue order", []);

/** The queued prints in their order: those that are ready, then those kept for later. */
export function queued(quarn: Quarn): { ready: Job[]; later: Job[] } {
  const jobs = orderOf(quarn).value.flatMap((id) => quarn.jobs.get(id) ?? []);
  const waiting = jobs.filter(({ state }) => state === JobState.QUEUED);
  return {
    ready: waiting.filter(({ later }) => !later),
    later: waiting.filter(({ later }) => later),
  };
}

/** Puts prints before another of their part of the queue; at its end without one. */
export function place(quarn: Quarn, jobs: Job[], later: boolean, before = ""): void {
  const ids = new Set(jobs.map(({ id }) => id));
  const { ready, later: kept } = queued(quarn);
  const others = (part: Job[]) => part.filter(({ id }) => !ids.has(id));
  const part = others(later ? kept : ready);
  // What it was to stand before may just have started, and then it was the first.
  const at = before
    ? Math.max(
        0,
        part.findIndex(({ id }) => id === before),
      )
    : part.length;
  part.splice(at, 0, ...jobs);
  const order = later ? [...others(ready), ...part] : [...part, ...others(kept)];
  orderOf(quarn).value = order.map(({ id }) => id);
}
