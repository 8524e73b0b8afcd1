import { type Bed, BedState, type Job, JobState } from "../../protocol";
import type { Quarn } from "../quarn";
import { plain } from "../table";

/** States of a print that is on a printer, or on its way there. */
export const UNDER_WAY = new Set([JobState.STARTING, JobState.PRINTING, JobState.PAUSED]);

/** Keeps what each bed says of its prints true whenever prints or beds change. */
export function followPrints(quarn: Quarn): void {
  /** Which version of its bed a print under way was started from, and that one's slice. */
  const started = quarn.records.table(
    "started versions",
    plain<{ id: string; version: number; sliceId: string }>(),
  );
  const bringUpToDate = (bed: Bed) => {
    const jobs = quarn.jobs.by("bedId", bed.id);
    const running = jobs.filter(({ state }) => UNDER_WAY.has(state));
    const { version, sliceId } = bed;
    for (const { id } of running) if (!started.has(id)) started.put({ id, version, sliceId });
    // One that nobody started is ready again, and may start from a later version.
    for (const { id, state } of jobs) if (!UNDER_WAY.has(state)) started.delete(id);
    // A change of another bed of the set gives this one a new version too, and no new slice.
    const isChanged = (from: string) => bed.stale || from !== sliceId;
    const earlier = running
      .flatMap(({ id }) => started.get(id) ?? [])
      .find((from) => from.version < version && isChanged(from.sliceId))?.version;
    const now = {
      state: stateOf(jobs, running.length > 0),
      queued: jobs.filter(({ state }) => state === JobState.QUEUED).length,
      printed: jobs.filter(({ state }) => state === JobState.SUCCEEDED).length,
      printingEarlier: earlier !== undefined,
      printingVersion: earlier ?? 0,
    };
    const same = (Object.keys(now) as (keyof typeof now)[]).every((key) => bed[key] === now[key]);
    if (!same) quarn.beds.put({ ...bed, ...now } as Bed);
  };
  quarn.derive("bed states", () => quarn.beds.list().forEach(bringUpToDate));
  quarn.records.follow((touched) => {
    const ids = new Set(touched.of(quarn.beds).map(({ now }) => now?.id));
    // Not as a print moves on.
    for (const { now, was } of touched.of(quarn.jobs))
      if (now?.state !== was?.state) ids.add((now ?? was)?.bedId);
    for (const id of ids) {
      const bed = quarn.beds.get(id ?? "");
      if (bed) bringUpToDate(bed);
    }
  });
}

function stateOf(jobs: readonly Job[], running: boolean): BedState {
  if (running) return BedState.PRINTING;
  if (jobs.some(({ state }) => state === JobState.QUEUED)) return BedState.QUEUED;
  const last = jobs.reduce<Job | undefined>(
    (newest, job) => (job.endedAt > (newest?.endedAt ?? 0n) ? job : newest),
    undefined,
  );
  if (last?.state === JobState.SUCCEEDED) return BedState.PRINTED;
  return last?.state === JobState.FAILED ? BedState.FAILED : BedState.HELD;
}
