import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { type Bed, BedSchema, SliceState } from "../../../protocol";
import { Queueing } from "./queueing.svelte";

const plate = (id: string, parts: string[], more: Partial<Bed> = {}): Bed => ({
  ...create(BedSchema, { id, items: parts.map((id) => ({ id, name: `${id.charAt(0)}.stl` })) }),
  ...more,
});

function queueing(group: Bed[], problems: Record<string, string> = {}) {
  const queued: string[] = [];
  const asked = {
    bed: group[0],
    group,
    open: group[0]?.id ?? "",
    problems: new Map(Object.entries(problems)),
    onqueue: async (all: boolean, ready: boolean) => {
      queued.push(`${all ? "all" : "these"} ${ready ? "ready" : "later"}`);
    },
  };
  return { way: new Queueing(asked), asked, queued };
}

test("why a plate cannot be queued, and whether others can go with it", () => {
  const failed = { sliceState: SliceState.FAILED };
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
  const { way, asked, queued } = queueing(group, {
    l1: "hangs over",
    l2: "hangs over",
    x: "is too tall",
  });
  expect(way.doubts(false)).toEqual([{ line: "l hangs over", parts: 2 }]);
  expect(way.doubts(true)).toHaveLength(2);
  way.press({ all: false, ready: true });
  expect([queued, way.asking]).toEqual([[], { all: false, ready: true }]);

  const { onqueue } = asked;
  asked.onqueue = () => Promise.reject(new Error("The queue is full"));
  await expect(way.queue({ all: false, ready: true })).rejects.toThrow("The queue is full");
  expect([way.busy, way.asking]).toEqual([false, { all: false, ready: true }]);
  asked.onqueue = onqueue;
  await way.queue({ all: false, ready: true });
  expect([queued, way.asking]).toEqual([["these ready"], undefined]);
});

test("a plate is queued at once while only parts of other plates are in doubt", async () => {
  const { way, queued } = queueing([plate("a", ["s"]), plate("b", ["x"])], { x: "is too tall" });
  await way.press({ all: false, ready: false });
  way.press({ all: true, ready: false });
  expect([queued, way.asking?.all]).toEqual([["these later"], true]);
});
