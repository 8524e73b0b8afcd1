// When this program ran. Of the hours between, when it or its computer was off or asleep, nothing is known.
import { once } from "../once";
import type { Quarn } from "../quarn";
import { plain } from "../table";
import type { Span } from "./plate-waits";

/** How often it is noted, and so how long a gap may be that is none. */
const NOTE_MS = 5 * 60_000;

const runsOf = once((quarn) => quarn.records.table("hours on", plain<Span & { id: string }>()));

export function noteHour(quarn: Quarn): void {
  const now = quarn.clock.now();
  const runs = runsOf(quarn);
  const last = runs.list().at(-1);
  const goesOn = last && Math.abs(now - last.to) < 2 * NOTE_MS;
  runs.put(goesOn ? { ...last, to: Math.max(now, last.to) } : { id: `${now}`, from: now, to: now });
}

export function followHours(quarn: Quarn): void {
  noteHour(quarn);
  quarn.every(NOTE_MS, () => noteHour(quarn));
}

export const hoursOff = (quarn: Quarn): Span[] =>
  runsOf(quarn)
    .list()
    .flatMap(({ to }, i, runs) => {
      const next = runs[i + 1]?.from ?? to;
      return next > to ? [{ from: to, to: next }] : [];
    });
