/*
 * Logs readings and state lines of several ages, has the spare files looked through, and checks
 * which lines are left.
 */
import { expect, test } from "vitest";
import { spareFilesOf } from "../keeping/spare-files";
import { testQuarn } from "../test-quarn";
import { type LineKind, linesBefore, note } from "./log";

test("a printer's readings are forgotten after a month, and nothing else of its log", async () => {
  const { quarn } = await testQuarn();
  const daysAgo = (days: number) => Date.now() - days * 24 * 3_600_000;
  const line = (kind: LineKind, days: number) =>
    note(quarn, { printerId: "alder", kind, text: `${days} days ago`, at: daysAgo(days) });
  // Readings are kept for 30 days, so 31 and 29 fall on either side of that limit.
  for (const days of [400, 31, 29]) {
    line("reading", days);
    line("state", days);
  }
  await spareFilesOf(quarn).look();
  // Empty kinds and a before of 0n filter nothing out, and six lines fit in one page of 60.
  const { events } = linesBefore(quarn, { printerId: "alder", kinds: [], limit: 60, before: 0n });
  expect(events.map(({ kind, text }) => `${kind} ${text}`).sort()).toEqual([
    "reading 29 days ago",
    "state 29 days ago",
    "state 31 days ago",
    "state 400 days ago",
  ]);
});
