/*
 * Maps job states, bed states and print verdicts to the label and tone of a badge. Each kind has a
 * table and a function that looks a value up in it, with a gray fallback for a value without a
 * row. Queued jobs can pass through a further check first, which separates those set aside for
 * later.
 */
import { BedState, type Job, JobState, type Known, Verdict } from "../../protocol";

/** How a state is shown on a badge. */
export interface Look {
  label: string;
  tone: "gray" | "blue" | "orange" | "green" | "red" | "neutral";
  tip?: string;
}

export const UNKNOWN: Look = { label: "Unknown", tone: "gray" };

/**
 * `satisfies` makes the compiler demand a row for every member of `Known<JobState>`, while the
 * `Partial` annotation keeps a lookup possibly undefined, so callers must handle a state that has
 * no row.
 */
const jobLooks: Partial<Record<JobState, Look>> = {
  [JobState.QUEUED]: { label: "Ready", tone: "gray" },
  [JobState.STARTING]: { label: "Starting", tone: "blue" },
  [JobState.PRINTING]: { label: "Printing", tone: "blue" },
  [JobState.PAUSED]: { label: "Paused", tone: "orange" },
  [JobState.SUCCEEDED]: { label: "Printed", tone: "green" },
  [JobState.FAILED]: { label: "Failed", tone: "red" },
  [JobState.CANCELED]: { label: "Stopped", tone: "gray" },
} satisfies Record<Known<JobState>, Look>;

export function jobLook(state: JobState): Look {
  return jobLooks[state] ?? UNKNOWN;
}

/** As `jobLook`, and tells apart what is only kept in the queue. */
export function printLook({ state, later }: Pick<Job, "state" | "later">): Look {
  // `later` counts only while the job is queued: a printing job with it set still reads
  // "Printing".
  if (state !== JobState.QUEUED || !later) return jobLook(state);
  const tip = "Kept in the queue, and nothing starts it until you move it up to Ready";
  return { label: "Later", tone: "orange", tip };
}

const bedLooks: Partial<Record<BedState, Look>> = {
  [BedState.HELD]: { label: "Held", tone: "gray" },
  [BedState.QUEUED]: { label: "Ready", tone: "neutral" },
  [BedState.PRINTING]: { label: "Printing", tone: "blue" },
  [BedState.PRINTED]: { label: "Printed", tone: "green" },
  [BedState.FAILED]: { label: "Failed", tone: "red" },
} satisfies Record<Known<BedState>, Look>;

export function bedLook(state: BedState): Look {
  return bedLooks[state] ?? UNKNOWN;
}

const verdictLooks: Partial<Record<Verdict, Look>> = {
  [Verdict.OK]: { label: "Looks fine", tone: "green" },
  [Verdict.FAILING]: { label: "Looks like it is failing", tone: "red" },
  [Verdict.UNSURE]: { label: "Could not tell", tone: "gray" },
} satisfies Record<Known<Verdict>, Look>;

export function verdictLook(verdict: Verdict): Look {
  // The fallback differs from `UNKNOWN`, because a missing verdict is worded as a check that was
  // not made.
  return verdictLooks[verdict] ?? { label: "Not looked at", tone: "gray" };
}
