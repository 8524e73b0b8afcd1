import type { Job, PrinterEvent } from "../../protocol";

export type Span = { from: number; to: number };

const MARKED = /^plate marked (not )?clear/;

/**
 * For each print of a printer, in their order, when its plate lay there to be cleared: from its end
 * until somebody did, and again from when somebody took that back. `end` is that of the last wait.
 */
export function plateWaits(
  jobs: readonly Job[],
  log: readonly Pick<PrinterEvent, "at" | "text">[],
  end: number,
): Span[][] {
  const marks = log
    .flatMap(({ at, text }) => {
      const said = MARKED.exec(text);
      return said ? [{ at: Number(at), clear: !said[1] }] : [];
    })
    .sort((a, b) => a.at - b.at);
  // One that was stopped on its way has put nothing on the plate.
  const arrived = jobs.filter((job) => job.startedAt !== job.endedAt || job.plateMark);
  let at = 0;
  return arrived.map(({ endedAt, plateMark }, i) => {
    const from = Number(endedAt);
    if (!from) return [];
    const to = Math.max(from, Number(arrived[i + 1]?.startedAt ?? end));
    while (Number(marks[at]?.at) < from) at++;
    const first = marks[at];
    if (!first || first.at >= to) {
      // Without a word of it, the plate lay there until the next print began, or still does.
      const cleared = plateMark?.clear ? Number(plateMark.at) : to;
      return [{ from, to: Math.max(from, Math.min(cleared, to)) }];
    }
    // What somebody says is not clear was so until then: a changer had freed it.
    const waits: Span[] = first.clear ? [{ from, to }] : [];
    for (; Number(marks[at]?.at) < to; at++) {
      const { at: when, clear } = marks[at] as (typeof marks)[number];
      const last = waits.at(-1);
      const isWaiting = last?.to === to;
      if (clear && isWaiting) last.to = when;
      else if (!clear && !isWaiting) waits.push({ from: when, to });
    }
    return waits;
  });
}
