/*
 * Drives `Queueing` through a plain object whose fields the tests change between and during
 * presses. A press takes its plates, checks them, and then hands them to `onqueue`, keeps a
 * question in `asking`, or throws when nobody can be asked. `Queueing` holds the same `asked`
 * object as the test, so the moment of a change decides whether a press still sees it.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { type Bed, BedSchema, SliceState } from "../../../protocol";
import type { Problems } from "../../editor/engine-calls/check";
import { ItemMarks } from "../../editor/marks/item-marks.svelte";
import { Queueing, type QueueRequest } from "./queueing.svelte";

/**
 * A part is named by the first letter of its id, so `l1` and `l2` are both called l and their
 * doubts read the same.
 */
const plate = (id: string, parts: string[], more: Partial<Bed> = {}): Bed => ({
  ...create(BedSchema, {
    id,
    items: parts.map((id) => ({ id, name: `${id.charAt(0)}.stl`, placement: {} })),
  }),
  ...more,
});

const found = (reasons: Record<string, string>): Problems =>
  new Map(Object.entries(reasons).map(([id, reason]) => [id, { reason, needs: "place" }]));

/** `drawn` are the problems on the plate open, which alone is drawn; `others` those on the others. */
function queueing(group: Bed[], drawn: Record<string, string> = {}, others = {}) {
  const queued: string[] = [];
  const asked = {
    bed: group[0],
    group,
    open: group[0]?.id ?? "",
    problems: found(drawn),
    picked: [] as string[],
    oncheck: async () => found(others),
    marks: { placed: new ItemMarks(), allPlaced: async () => {} },
    onqueue: async ({ plates, ready }: QueueRequest) => {
      queued.push(`${plates} ${ready ? "ready" : "later"}`);
    },
  };
  // An object, so that a test can turn `yes` off while a press is under way.
  const seen = { yes: true };
  return { way: new Queueing(asked, () => seen.yes), asked, queued, seen };
}

test("why a plate cannot be queued, and whether others can go with it", () => {
  const failed = { sliceState: SliceState.FAILED };
  // The count leaves out the open plate and empty ones. A failed slice blocks only while it is
  // current: with `stale` set as well, `blocked` is empty.
  const cases: [Bed[], string, number][] = [
    [[], "Opening the bed", 0],
    [[plate("a", []), plate("b", ["x"])], "Put parts on it first", 1],
    [[plate("a", ["x"], failed)], "Its slice failed", 0],
    [[plate("a", ["x"], { ...failed, stale: true }), plate("b", [])], "", 0],
  ];
  for (const [group, why, others] of cases) {
    const { way } = queueing(group);
    expect([way.blocked, way.others]).toEqual([why, others]);
  }
});

test("it asks first where a part cannot print, and keeps the question until the plate is queued", async () => {
  const group = [plate("a", ["l1", "l2", "s"]), plate("b", ["x"])];
  const { way, asked, queued } = queueing(group, { l1: "hangs over", l2: "hangs over" });
  expect(way.doubts(way.meant(false))).toEqual([{ line: "l hangs over", parts: 2 }]);
  let refusal = "The queue is full";
  const { onqueue } = asked;
  asked.onqueue = async (request) => {
    if (refusal) throw new Error(refusal);
    return onqueue(request);
  };
  // Only the open plate is meant, so `oncheck` is not called and the question comes from
  // `problems` alone.
  await way.press(false, true);
  const { asking } = way;
  expect([queued, asking?.plates]).toEqual([[], [group[0]]]);
  // `anyway` drops the question only after `queue` has resolved, so a refusal leaves it there to
  // be answered again.
  await expect(way.anyway()).rejects.toThrow(refusal);
  expect([way.isBusy(group), way.asking]).toEqual([false, asking]);
  refusal = "";
  // Others have deleted it meanwhile, and its neighbour is open.
  Object.assign(asked, { bed: group[1], group: [group[1]], open: "b" });
  // The question kept the ids from the press, so plate a is queued although the group now holds
  // only b.
  await way.anyway();
  expect([queued, way.asking]).toEqual([["a ready"], undefined]);
});

test("a plate that is not drawn is asked about where it would be queued too", async () => {
  const group = [plate("a", ["s"]), plate("b", ["x"]), plate("c", ["y"])];
  const { way, asked, queued } = queueing(group, {}, { x: "is too tall" });
  await way.press(false, false);
  asked.picked = ["a", "c"];
  // The check reports x, but that lies on b, so a and c go through.
  await way.press(false, false);
  expect(queued).toEqual(["a later", "a,c later"]);
  asked.picked = ["a", "b"];
  await way.press(false, false);
  const asks = () => [
    way.asking?.plates.map(({ id }) => id).join(),
    ...way.doubts(way.asking?.plates ?? [], way.asking?.found),
  ];
  const question = ["a,b", { line: "x is too tall", parts: 1 }];
  expect(asks()).toEqual(question);
  // The next question waits for the answer to this one, whatever it finds.
  asked.oncheck = async () => found({ y: "hangs over" });
  await way.press(true, true);
  expect([queued.length, asks()]).toEqual([2, question]);
  await way.anyway();
  expect([queued.at(-1), asks()]).toEqual([
    "a,b later",
    ["a,b,c", { line: "y hangs over", parts: 1 }],
  ]);
  way.drop();

  // Neither answer raises a doubt: `doubts` leaves out what needs quarn, and a check that fails
  // counts as one that found nothing.
  const unknown: (() => Promise<Problems>)[] = [
    async () => new Map([["x", { reason: "cannot be drawn", needs: "quarn" }]]),
    () => Promise.reject(new Error("The layout engine did not start")),
  ];
  for (const oncheck of unknown) {
    asked.oncheck = oncheck;
    await way.press(true, false);
    expect(queued.splice(-1)).toEqual(["a,b,c later"]);
  }
});

test("what was pressed is queued, whatever is picked or opened while it is checked", async () => {
  const group = [plate("a", ["s"]), plate("b", ["x"]), plate("c", ["y"])];
  const { way, asked, queued, seen } = queueing(group);
  const leave = () => {
    seen.yes = false;
    Object.assign(asked, { group: [plate("d", ["z"])], onqueue: () => queued.push("another bed") });
  };
  asked.picked = ["a", "b"];
  // `press` reads `picked` before its first await, so clearing it on the next line comes too late
  // to matter.
  const picked = way.press(false, true);
  asked.picked = [];
  await picked;
  const all = way.press(true, true);
  // This press took `onqueue` and its plates at the start, so neither the new group nor the new
  // callback gets anything.
  leave();
  await all;
  expect(queued).toEqual(["a,b ready", "a,b,c ready"]);

  const doubtful = queueing(group, {}, { x: "is too tall" });
  // The expectation is attached before the check ends, so the rejection is handled; whether the
  // person is there is asked only after the check.
  const refused = expect(doubtful.way.press(true, true)).rejects.toThrow("Open the bed");
  doubtful.seen.yes = false;
  await refused;
  expect(doubtful.queued).toEqual([]);
});

test("the next plate is queued while the last is still on its way, and none twice", async () => {
  const group = [plate("a", ["s"]), plate("b", ["x"])];
  const { way, asked, queued } = queueing(group);
  const { onqueue } = asked;
  let answer = () => {};
  const answered = new Promise<void>((done) => {
    answer = done;
  });
  asked.onqueue = (request) => answered.then(() => onqueue(request));
  const first = way.press(false, false);
  Object.assign(asked, { bed: group[1], open: "b" });
  const second = way.press(false, false);
  // Plate b is already on its way, and the whole group contains it, so both presses return at
  // `isBusy`.
  await Promise.all([way.press(false, false), way.press(true, false)]);
  answer();
  await Promise.all([first, second]);
  expect(queued).toEqual(["a later", "b later"]);
});
