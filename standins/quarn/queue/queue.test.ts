/*
 * Checks which printers the queue names for a print, going by the filament colours they hold.
 * Printers and a bed are put straight into the records of a test quarn, while enqueueing, listing
 * and cancelling go through the service's client. Every test runs on faked timers.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BedSchema, QueueService, SliceState } from "../../../protocol";
import { printerOf } from "../printers/adding";
import { SHOP } from "../printers/seed";
import type { Quarn } from "../quarn";
import { testQuarn } from "../test-quarn";

beforeEach(() => {
  // What is not named here, such as setImmediate and nextTick, stays real, so awaited calls can
  // settle while the clock stands still.
  vi.useFakeTimers({
    toFake: ["setTimeout", "setInterval", "clearTimeout", "clearInterval", "Date", "performance"],
  });
});
afterEach(() => {
  vi.useRealTimers();
});

/** Printers of the shop by their names, added. */
function added(quarn: Quarn, ...names: string[]): void {
  // Printers come in the order of SHOP, not of `names`, and a name that SHOP lacks is passed over
  // silently.
  for (const machine of SHOP.filter(({ name }) => names.includes(name)))
    quarn.printers.put(
      printerOf(quarn, quarn.machines.put({ ...machine, knownCode: machine.accessCode })),
    );
}

const SUMMARY = { material: "PLA", estimateSeconds: 3600 };

/** A bed of one part for any printer, sliced for those models. */
function bedOf(quarn: Quarn, more: MessageInitShape<typeof BedSchema>, ...models: string[]) {
  const summaries = models.map((model) => ({ ...SUMMARY, model }));
  const variants = summaries.map((summary) => ({ model: summary.model, summary }));
  // Without models there is no slice state, summary or variant, so the bed counts as unsliced.
  // `more` comes last and can replace even the items.
  const bed = create(BedSchema, {
    ...{ id: "bed", groupId: "bed", title: "Hooks", target: { any: true } },
    ...{ items: [{ id: "part", name: "Hook", mesh: { x: 20, y: 20, z: 30 } }] },
    ...(models.length && { sliceState: SliceState.READY, sliceId: "slice" }),
    ...{ summary: summaries[0], variants },
    ...more,
  });
  return quarn.beds.put(bed);
}

test("a print goes to the printer that holds its colours, whether or not it is sliced yet", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Alder", "Cedar", "Rowan");
  const queue = client(QueueService);
  const basic = { filament: "Bambu PLA Basic" };
  const red = { color: "#C12E1F", colorCode: "10200" };
  const black = { color: "#000000", colorCode: "10101" };
  const item = { id: "part", name: "Gear", mesh: { x: 20, y: 20, z: 30 } };
  // Alder has terracotta, which is near to red, and Rowan gray of no known code.
  const cases: [MessageInitShape<typeof BedSchema>, string[]][] = [
    [{ settings: { ...basic, ...red } }, ["Cedar"]],
    [{ settings: basic, items: [{ ...item, ...black }] }, ["Cedar"]],
    [{ settings: { ...basic, color: "#8E9089" } }, ["Rowan"]],
    [{ settings: basic }, ["Alder", "Cedar", "Rowan"]],
  ];
  // Unsliced first, then sliced for two models: the same printers are expected both times.
  for (const models of [[], ["A1", "X1C"]]) {
    for (const [more, names] of cases) {
      bedOf(quarn, more, ...models);
      await queue.enqueue({ bedIds: ["bed"] });
      const [job] = (await queue.listQueue({})).jobs;
      const lines = job?.lines.map(({ printerId }) => quarn.printers.get(printerId)?.name);
      expect(lines).toEqual(names);
      // The next case reads the first job of the list, so this one must be gone by then.
      await queue.cancelJob({ jobId: job?.id });
    }
  }
});
