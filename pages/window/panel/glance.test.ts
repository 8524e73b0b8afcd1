/*
 * Checks the panel's short texts on made-up jobs and printers: the words for a queue, and which
 * tray a printer shows. Each printer starts out online with a clear plate, and a case overrides
 * only what it is about.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { JobSchema, JobState, PrinterSchema, PrinterStatus } from "../../../protocol";
import { queueLine, trayShown } from "./glance";

test.each([
  [0, 0, "Nothing queued"],
  [2, 0, "2 ready"],
  [0, 3, "Nothing ready · 3 later"],
  [1, 1, "1 ready · 1 later"],
])("%d ready and %d later read: %s", (ready, later, words) => {
  const jobs = (count: number, later: boolean) =>
    Array.from({ length: count }, () => create(JobSchema, { state: JobState.QUEUED, later }));
  // This job is in each queue, yet adds nothing to the words expected.
  const starting = create(JobSchema, { state: JobState.STARTING });
  expect(queueLine([starting, ...jobs(ready, false), ...jobs(later, true)])).toBe(words);
});

test("a printer shows its tray only while it could take a print", () => {
  const shown = (init: MessageInitShape<typeof PrinterSchema>) =>
    trayShown(create(PrinterSchema, { online: true, plateClear: true, ...init }))?.index;
  const [empty, first] = [
    { index: 0, active: true },
    { index: 1, material: "PLA" },
  ];
  const used = { index: 2, material: "PETG", active: true };
  expect(shown({ trays: [empty, first, used] })).toBe(2);
  // The active tray has no material, so the first loaded one is shown instead.
  expect(shown({ trays: [empty, first] })).toBe(1);
  expect(shown({ trays: [empty] })).toBeUndefined();
  // Each of these alone hides a tray that would otherwise show.
  for (const not of [
    { plateClear: false },
    { online: false },
    { broken: {} },
    { status: PrinterStatus.PAUSED },
  ])
    expect(shown({ trays: [used], ...not })).toBeUndefined();
});
