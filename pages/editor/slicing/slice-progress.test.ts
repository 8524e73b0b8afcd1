/*
 * Checks the slicing bar from task to text: barFor picks the tasks that count for a bed and works
 * out their share, and barWords turns the result into the words at the left and right. The first
 * table varies the timing of one running slice. The second varies the bed and its tasks, and for a
 * changed bed also checks which slice is held to be going on, ending or still to come.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedSchema, SliceState, TaskKind, TaskSchema, TaskState } from "../../../protocol";
import { barFor, barWords } from "./slice-progress";

const { RUNNING, WAITING, FAILED } = TaskState;
/**
 * Leaves the plain initial values without finished messages, so that they can be spread into
 * another one.
 */
type Of<T extends typeof BedSchema | typeof TaskSchema> = Exclude<
  MessageInitShape<T>,
  { $typeName: string }
>;

const bed = (more: Of<typeof BedSchema> = {}) =>
  create(BedSchema, {
    id: "b",
    items: [{}],
    sliceId: "held",
    sliceState: SliceState.READY,
    ...more,
  });
/**
 * A task called "held" is the bed's own slice; another id stands for a newer one.
 */
const task = (id: string, state: TaskState, more: Of<typeof TaskSchema> = {}) =>
  create(TaskSchema, { id, state, kind: TaskKind.SLICE, bedId: "b", ...more });

test.each([
  ["of what the server tells", { progress: 0.4 }, 0.4, "30 s of about 60 s"],
  ["of no more than there is", { progress: 1.3 }, 1, "30 s of about 60 s"],
  ["of the usual time", {}, 0.5, "30 s of about 60 s"],
  ["nearly all of it while a little late", { elapsedMs: 100_000n }, 0.95, "100 s of about 60 s"],
  ["of nothing when much too late", { elapsedMs: 130_000n }, undefined, "130 s, longer than usual"],
  ["of nothing without a usual time", { expectedMs: 0n }, undefined, "30 s"],
])("a slice fills its bar by a share %s", (_, more, fraction, words) => {
  // By default 20 s had passed when read and 10 s since, so 30 of 60 s gives 0.5. The negative
  // lateness counts as 0. At 100 s the share stops at 0.95, and from 120 s, twice the usual time,
  // there is none.
  const slice = task("held", RUNNING, { elapsedMs: 20_000n, expectedMs: 60_000n, ...more });
  // Read ten seconds ago, but for those whose time is given whole.
  const bar = barFor(bed(), [slice], "elapsedMs" in more ? -5 : 10_000);
  expect(bar?.now?.fraction).toBe(fraction);
  expect(bar && barWords(bar)).toEqual(["Slicing", words]);
});

const x1 = { model: "X1", progress: 0.5 };
const stale = bed({ stale: true });
const [ending, due, going] = [
  task("held", RUNNING, x1),
  task("new", WAITING, x1),
  task("new", RUNNING, x1),
];
const again = "Your change: slicing again next";

// These tasks have no times, so 0 ms is told as the least there is, 1 s. A model that occurs twice
// is named once.
test.each([
  ["nothing is sliced", bed(), [], undefined],
  ["the bed is empty", bed({ items: [] }), [going], undefined],
  ["its slice failed", bed({ sliceState: SliceState.FAILED }), [task("held", FAILED)], undefined],
  ["another bed is sliced", bed(), [task("new", RUNNING, { bedId: "c" })], undefined],
  ["its slice is not listed yet", bed({ sliceState: SliceState.PENDING }), [], ["Slicing", "1 s"]],
  [
    "two models wait",
    bed(),
    [due, task("n", WAITING, { model: "A1" }), due],
    ["Slicing for X1, A1", "1 s"],
  ],
  ["it changed", stale, [], ["Your change: slicing next", ""]],
  ["it changed while sliced", stale, [ending, due], ["Finishing the last slice for X1", again]],
  ["both are sliced", stale, [ending, going], ["Finishing the last slice for X1", again]],
  ["its change is sliced", stale, [going], ["Slicing for X1", "1 s"]],
])("the bar tells when %s", (_, of, tasks, words) => {
  const bar = barFor(of, tasks, 0);
  expect(bar && barWords(bar)).toEqual(words);
  if (of !== stale || !bar) return;
  // What is still to come is striped, and what goes on is filled.
  const has = (one: (typeof tasks)[number]) => (tasks as unknown[]).includes(one);
  // A waiting task does not count as going on, so the change is still next while it waits.
  expect([bar.next, !!bar.now, !!bar.finishing]).toEqual([!has(going), has(going), has(ending)]);
});
