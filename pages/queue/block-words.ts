import { clockTime, duration } from "../data/formats";
import { clock } from "./plan-words";
import type { Span } from "./timeline";

/** When a print starts or ends, as its block says it. */
export function timesLine({ running, start, end, seconds }: Span, now: number): string {
  if (running) {
    if (!end) return "The printer does not say when it ends";
    const left = `${duration((end - now) / 1000)} left`;
    // Nobody knows when one that is paused goes on.
    return running.paused ? left : `Ends ${clock(end, now)}, ${left}`;
  }
  if (!start) return "When it starts is not known yet";
  if (!end) return `${clock(start, now)}, how long it takes is not known yet`;
  return `${clock(start, now)} to ${clockTime(end)}, ${duration(seconds)}`;
}

export function orLine({ or }: Span): string {
  return or.length > 0 ? `or ${or.join(", ")}` : "";
}

/** All there is to say of a block, a line each. */
export function blockTip(span: Span, now: number): string {
  const { name, running, byHand } = span;
  const done =
    running && (running.sending ? "Being sent to the printer" : `${running.percent}% done`);
  const hand =
    "Its plate is cleared by hand before it starts (the plan counts it cleared the moment the print before ends)";
  return [name, done, timesLine(span, now), orLine(span), byHand && hand]
    .filter(Boolean)
    .join("\n");
}
