/*
 * Writes a hundred hourly readings over five days, with a state line at each tenth hour, then
 * reopens the folder and pages back through the log with different kinds asked for.
 */
import { expect, test } from "vitest";
import { testFolder, testQuarn } from "../test-quarn";
import { linesBefore, note } from "./log";

test("a printer's log is read page by page, its hourly readings among all else", async () => {
  const folder = testFolder();
  const first = await testQuarn({ folder });
  const HOUR = 3_600_000;
  for (let hour = 1; hour <= 100; hour++) {
    const [at, text] = [hour * HOUR, `${hour}`];
    note(first.quarn, { printerId: "alder", kind: "reading", text, at });
    note(first.quarn, { printerId: "birch", kind: "reading", text: "another's", at });
    // One millisecond later than the reading of that hour, so the two never tie and the
    // newest-first order is fixed: "100 on", "100", "99".
    if (hour % 10 === 0)
      note(first.quarn, { printerId: "alder", kind: "state", text: `${hour} on`, at: at + 1 });
  }
  first.close();
  const { quarn } = await testQuarn({ folder });
  const all = Array.from({ length: 100 }, (_, i) =>
    i % 10 === 0 ? [`${100 - i} on`, `${100 - i}`] : [`${100 - i}`],
  ).flat();
  for (const [kinds, expected] of [
    [[], all],
    [["reading"], all.filter((text) => !text.includes("on"))],
    [["state"], all.filter((text) => text.includes("on"))],
  ] as const) {
    const read: string[] = [];
    // Zero asks from the newest line on; after that the time of a page's last line is the bound,
    // itself left out.
    for (let [before, more] = [0n, true]; more; ) {
      const asked = { printerId: "alder", kinds: [...kinds], limit: 7, before };
      const page = linesBefore(quarn, asked);
      read.push(...page.events.map(({ text }) => text));
      before = page.events.at(-1)?.at ?? 0n;
      more = page.more;
    }
    expect(read).toEqual(expected);
  }
});
