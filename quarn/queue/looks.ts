import { type JobCheck, Verdict } from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { plain } from "../table";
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

/** What was looked at in a month, and what that cost in US dollars. */
interface Month {
  id: string;
  looks: number;
  spent: number;
}

const monthsOf = once((quarn) => quarn.records.table("looks by month", plain<Month>()));

/** By the clock of this computer. */
function monthAt(at: number): string {
  const date = new Date(at);
  return `${date.getFullYear()}-${date.getMonth() + 1}`;
}

function withLook(month: Month | undefined, { at, verdict, cost }: JobCheck): Month {
  const { looks, spent } = month ?? { looks: 0, spent: 0 };
  const look = verdict === Verdict.UNSPECIFIED ? 0 : 1;
  return { id: monthAt(Number(at)), looks: looks + look, spent: spent + cost };
}

export function countLook(quarn: Quarn, check: JobCheck): void {
  const months = monthsOf(quarn);
  months.put(withLook(months.get(monthAt(Number(check.at))), check));
}

/** Keeps the looks counted. To read all of them takes seconds after a year, so it is seldom done. */
export function followLooks(quarn: Quarn): void {
  quarn.derive("looks by month", () => {
    if (quarn.records.damagedFile || monthsOf(quarn).size === 0) countAll(quarn);
  });
}

function countAll(quarn: Quarn): void {
  const counted = new Map<string, Month>();
  for (const { checks } of filesOf(quarn).everySeen())
    for (const check of checks) {
      const id = monthAt(Number(check.at));
      counted.set(id, withLook(counted.get(id), check));
    }
  const months = monthsOf(quarn);
  for (const { id } of months.list()) months.delete(id);
  for (const month of counted.values()) months.put(month);
}

const dollars = (sum: number) => Math.round(sum * 1e4) / 1e4;

/** What was spent on looks, in US dollars, and how many pictures were looked at this month. */
export function spending(quarn: Quarn) {
  const months = monthsOf(quarn);
  const { looks = 0, spent = 0 } = months.get(monthAt(quarn.clock.now())) ?? {};
  return {
    looksMonth: looks,
    spentMonth: dollars(spent),
    spentTotal: dollars(months.list().reduce((sum, month) => sum + month.spent, 0)),
  };
}
