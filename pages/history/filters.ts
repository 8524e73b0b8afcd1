import { JobState, type Printer } from "../../protocol";
import type { JobFilter } from "../prints/newest-prints";

/** How a print went, as the history is narrowed to it. */
export type Outcome = "all" | "done" | "failed" | "printing";

export const OUTCOMES: readonly { value: Outcome; label: string }[] = [
  { value: "all", label: "Any outcome" },
  { value: "done", label: "Done" },
  { value: "failed", label: "Failed or stopped" },
  { value: "printing", label: "Printing" },
];

const STATES: Record<Outcome, JobState[]> = {
  all: [],
  done: [JobState.SUCCEEDED],
  failed: [JobState.FAILED, JobState.CANCELED],
  printing: [JobState.PRINTING, JobState.PAUSED],
};

export function statesOf(outcome: Outcome): JobState[] {
  return STATES[outcome];
}

/** What the prints that these filters find are called in the name of their file. */
export function fileWords(
  { printerId, text }: Pick<JobFilter, "printerId" | "text">,
  outcome: Outcome,
  printers: readonly Pick<Printer, "id" | "name">[],
): string {
  const printer = printers.find(({ id }) => id === printerId)?.name;
  const which = [printer ?? "prints", outcome === "all" ? "" : outcome, text];
  return [...which, printer ? "prints" : ""].filter(Boolean).join(" ");
}
