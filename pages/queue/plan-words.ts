import type { ForecastPlan } from "../../protocol";
import { clockTime, dateFormat, daysFrom, duration, monthAndDay, unbroken } from "../data/formats";

const MINUTE = 60_000;

const weekday = dateFormat({ weekday: "short" });

/** When a print should start and end, in milliseconds since 1970. */
export interface Timing {
  startsAt: number;
  endsAt: number;
  /** Somebody has to clear the plate first. */
  byHand?: boolean;
}

/** When the queue should be done; `when` is empty while that is not known. */
export interface Ends {
  when: string;
  in: string;
  /** Some prints could not be counted in. */
  more: boolean;
  /** They come after one that is paused, and not after one that is still to be sliced. */
  paused: boolean;
  /** How many prints no printer can take. */
  stuck: number;
}

/** By job, when it should print; none for a job whose times are not known. */
export function timingsOf(plan: ForecastPlan | undefined): Map<string, Timing | undefined> {
  const timings = new Map<string, Timing | undefined>();
  for (const { prints } of plan?.lanes ?? []) {
    for (const { jobId, slicing, startsAt, endsAt, plateByHand: byHand } of prints) {
      const known = !slicing && endsAt > 0n;
      const timing = { startsAt: Number(startsAt), endsAt: Number(endsAt), byHand };
      timings.set(jobId, known ? timing : undefined);
    }
  }
  for (const { jobId } of plan?.waiting ?? []) timings.set(jobId, undefined);
  return timings;
}

/** The day of a moment to come; empty for today. */
export function dayWord(at: number, now: number): string {
  const days = daysFrom(now, at);
  if (days <= 0) return "";
  if (days === 1) return "Tomorrow";
  return (days < 7 ? weekday : monthAndDay).format(at);
}

export function clock(at: number, now: number): string {
  return [dayWord(at, now), clockTime(at)].filter(Boolean).join(" ");
}

/** Where there is no room for all of it, it breaks between the two times and not within one. */
export function when({ startsAt, endsAt, byHand }: Timing, now: number): string {
  const isNext = startsAt - now < MINUTE;
  const next = byHand ? "Once the plate is clear," : "Now";
  const start = isNext ? next : clock(startsAt, now);
  const sameDay = dayWord(endsAt, now) === dayWord(startsAt, now);
  const end = `to ${sameDay ? clockTime(endsAt) : clock(endsAt, now)}`;
  return [start, end].map(unbroken).join(" ");
}

/** Nothing when nothing is planned. */
export function ends(plan: ForecastPlan | undefined, now: number): Ends | undefined {
  if (!plan) return undefined;
  const more = plan.endsUnknown;
  const isSlicing = plan.lanes.some(({ prints }) => prints.some(({ slicing }) => slicing));
  const paused =
    !isSlicing && plan.lanes.some(({ running, prints }) => running?.paused && prints.length > 0);
  const stuck = plan.waiting.length;
  const end = Number(plan.endsAt);
  if (!end) return more ? { when: "", in: "", more, paused, stuck } : undefined;
  const left = duration(Math.max(0, end - now) / 1000);
  return { when: clock(end, now), in: left, more, paused, stuck };
}
