import { type JobCheck, Verdict } from "../../../protocol";
import type { Quarn } from "../quarn";
import { filesOf } from "./prints-kept";

/** What a look at a picture costs, in US dollars. */
export const LOOK_COST = 0.0011;
/** The models that cost less than that. */
const COSTS: Record<string, number> = {
  "openai/gpt-6-luna": 0.0005,
  "google/gemini-2.5-flash-lite": 0.0002,
};

export const costOf = (model: string): number => COSTS[model] ?? LOOK_COST;

export const LOOKS_FINE = [
  "The walls are even and the parts sit firmly on the plate.",
  "The layers are clean, with no strings between the parts.",
  "It matches the expected plate at this layer.",
  "The corners lie flat and nothing has come loose.",
];
export const LOOKS_FAILING = "One part is no longer where it stood.";

/** What a person can have done about a print that looks to be failing. */
export const ANSWERS = [
  { id: "keep", label: "Keep printing" },
  { id: "pause", label: "Pause it" },
  { id: "stop", label: "Stop it" },
];

const sum = (checks: readonly JobCheck[]) =>
  Math.round(checks.reduce((all, { cost }) => all + cost, 0) * 1e4) / 1e4;

/** What was spent on looks, in US dollars, and how many pictures were looked at this month. */
export function spending(quarn: Quarn) {
  const checks = filesOf(quarn)
    .details.list()
    .flatMap((print) => print.checks);
  const month = new Date(quarn.clock.now());
  month.setDate(1);
  const since = month.setHours(0, 0, 0, 0);
  const late = checks.filter(({ at }) => Number(at) >= since);
  return {
    looksMonth: late.filter(({ verdict }) => verdict !== Verdict.UNSPECIFIED).length,
    spentMonth: sum(late),
    spentTotal: sum(checks),
  };
}
