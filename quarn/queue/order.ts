import { type Job, JobState, Topic } from "../../protocol";
import type { Quarn } from "../quarn";

const orderOf = (quarn: Quarn) => quarn.note<string[]>("queue order", []);

/** All that waits or has a place there; prints that the order does not know stand at its end. */
function inOrder(quarn: Quarn): string[] {
  const order = orderOf(quarn).value;
  const known = new Set(order);
  const others = quarn.jobs
    .by("state", JobState.QUEUED)
    .filter(({ id }) => !known.has(id))
    .sort((a, b) => Number(a.queuedAt - b.queuedAt));
  return [...order, ...others.map(({ id }) => id)];
}

/** Its bed was deleted. It keeps its place, and shows again once that is undone. */
export const isHidden = ({ beds }: Quarn, { state, bedId }: Job): boolean =>
  state === JobState.QUEUED && !beds.has(bedId);

/** The queued prints in their order: those that are ready, then those kept for later. */
export function queued(quarn: Quarn): { ready: Job[]; later: Job[] } {
  const jobs = inOrder(quarn).flatMap((id) => quarn.jobs.get(id) ?? []);
  const waiting = jobs.filter((job) => job.state === JobState.QUEUED && !isHidden(quarn, job));
  return {
    ready: waiting.filter(({ later }) => !later),
    later: waiting.filter(({ later }) => later),
  };
}

/** What is sent goes back to its place when no printer takes it. */
const PLACED = new Set<JobState | undefined>([JobState.QUEUED, JobState.STARTING]);

/** Puts prints before another of their part of the queue; at its end without one. */
export function place(quarn: Quarn, jobs: Job[], before = ""): void {
  const ids = jobs.map(({ id }) => id);
  const moved = new Set(ids);
  const now = inOrder(quarn).filter((id) => !moved.has(id));
  const at = before ? now.indexOf(before) : now.length;
  // Nobody knows where one stood that was taken off a while ago: they stay in their own places.
  if (at < 0 && !quarn.jobs.has(before)) return;
  // One that has just started or been taken off still has its place; one that prints was the first.
  now.splice(Math.max(0, at), 0, ...ids);
  quarn.changes.tell(Topic.QUEUE);
  orderOf(quarn).value = now.filter((id) => PLACED.has(quarn.jobs.get(id)?.state));
}
