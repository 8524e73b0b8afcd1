/*
 * Turns the totals into pairs of label and ready text, in two fixed groups. Figures without a
 * basis become `NONE`, so a row stays in its place when there is nothing to tell.
 */
import { duration } from "../../data/formats";
import { NONE, share, span, weight } from "./figure-words";
import type { Totals } from "./figures";

type Fact = [label: string, value: string];

/** What is said first of the printers, in two groups that stand side by side. */
export function summaryOf(all: Totals): [Fact[], Fact[]] {
  // Zero counts as missing here, just like null.
  const lasting = (seconds: number | null) => (seconds ? duration(seconds) : NONE);
  const wait = (ms: number | null, until: string) => (ms ? `${span(ms)} ${until}` : NONE);
  // `duration` takes seconds, hence the division of the printing time, while `span` is given
  // milliseconds as they are.
  return [
    [
      ["Printing time", lasting(all.time.printing / 1000)],
      ["Busy", all.recorded > 0 ? share(all.busy) : NONE],
      ["Prints finished", String(all.finished)],
      ["Success rate", share(all.success)],
      ["Offline", span(all.time.offline)],
    ],
    [
      ["Average print", lasting(all.averageSeconds)],
      ["Longest print", lasting(all.longestSeconds)],
      ["Filament used", all.grams > 0 ? weight(all.grams) : NONE],
      ["Plates waited", wait(all.plateWaitMs, "to be cleared")],
      ["Queue wait", wait(all.queueWaitMs, "to start")],
    ],
  ];
}
