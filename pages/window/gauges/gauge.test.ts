/*
 * Checks the figures and words of a printer's gauge by handing `queued`, `gauge` and `fits`
 * made-up printers and jobs. The small builders fill in printer "a" and an estimate of one hour,
 * so that a test names just what it turns on. Times are small plain numbers that matter by their
 * order: a finished job counts when it ended no earlier than the oldest unfinished one was asked
 * for.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  JobSchema,
  JobState,
  PrinterSchema,
  PrinterStatus,
  SliceSummarySchema,
} from "../../../protocol";
import { fits, gauge, queued } from "./gauge";

const HOUR = 3600;

const printer = (init: MessageInitShape<typeof PrinterSchema> = {}) =>
  create(PrinterSchema, { id: "a", name: "Alder", online: true, ...init });
const printing = printer({
  status: PrinterStatus.PRINTING,
  current: { name: "Pots", percent: 40, remainingMinutes: 36 },
});
const job = (init: MessageInitShape<typeof JobSchema>, estimateSeconds = HOUR) => ({
  ...create(JobSchema, init),
  slice: create(SliceSummarySchema, { estimateSeconds }),
});
const mine = (queuedAt: number, estimate?: number) =>
  job(
    { state: JobState.QUEUED, queuedAt: BigInt(queuedAt), target: { printerIds: ["a"] } },
    estimate,
  );
const now = job({ state: JobState.PRINTING, printerId: "a", queuedAt: 90n });
const done = (endedAt: number) =>
  job({ state: JobState.SUCCEEDED, printerId: "a", endedAt: BigInt(endedAt) });

test("a printer's own queue: what is done since it began, the print under way, and what waits", () => {
  const queue = [mine(100), mine(120)];
  // The oldest unfinished print is `now`, queued at 90, so the one that ended at 110 counts and
  // the one at 80 does not. At an hour each, 1.4 of 4 hours is 35%.
  expect(queued(printing, queue, [now, done(110), done(80)])).toEqual({
    percent: 35,
    done: 1,
    current: 1,
    waiting: 2,
  });
  // A print without an estimate counts as long as the others do.
  const unlike = [mine(100, 3 * HOUR), mine(120, 0)];
  // The known lengths are 1 and 3 hours, so the print without one counts as 2: 1 of 6 hours rounds
  // to 17%.
  expect(queued(printer(), unlike, [done(110)])?.percent).toBe(17);
  // Nobody knows when this print was asked for: nothing that is done belongs to it.
  expect(queued(printing, [], [done(110)])).toMatchObject({ percent: 40, done: 0, current: 1 });
});

test("only prints for this printer and no other count", () => {
  const state = JobState.QUEUED;
  const others = [
    job({ state, target: { any: true } }),
    job({ state, target: { model: "A1" } }),
    job({ state, target: { printerIds: ["a", "b"] } }),
    job({ state, target: { printerIds: ["a"] }, later: true }),
    job({ state: JobState.STARTING, printerId: "b", target: { printerIds: ["a"] } }),
  ];
  expect(queued(printer(), others, [done(110)])).toBeUndefined();
  // A print that is starting goes by the printer it was given to, whatever its target says.
  const starting = job({ state: JobState.STARTING, printerId: "a", target: { any: true } });
  expect(queued(printer(), [starting], [])?.waiting).toBe(1);
});

const { FAILED, FINISHED, IDLE, PAUSED } = PrinterStatus;
// Broken outranks offline, which outranks failed. An idle printer has no print figure, even with
// 100 percent still in `current`.
test.each([
  ["own", undefined, printer({ status: IDLE, current: { percent: 100 } })],
  ["own", 40, printing],
  ["orange", 0, printer({ status: PAUSED })],
  ["green", 100, printer({ status: FINISHED, current: { percent: 100 } })],
  ["red", undefined, printer({ status: FAILED })],
  ["gray", undefined, printer({ status: FAILED, stopped: true })],
  ["gray", undefined, printer({ status: FAILED, online: false })],
  ["red", undefined, printer({ status: IDLE, online: false, broken: {} })],
])("a gauge is %s at %s", (tone, print, of) => {
  expect(gauge(of, [], [])).toMatchObject({ tone, print });
});

test("what a gauge says of its print", () => {
  expect(gauge(printing, [], []).tip).toBe("Alder. Printing: Pots, 40%, 36 min left");
});

test("the gauges stand side by side only where all have room", () => {
  // 3 * 104 + 2 * 8 = 328 just fits. No gauges would come to -8 pixels, so a count of 0 is turned
  // down by itself.
  expect([fits(3, 328), fits(3, 327), fits(1, 0), fits(0, 500)]).toEqual([
    true,
    false,
    false,
    false,
  ]);
});
