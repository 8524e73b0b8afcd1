// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync } from "svelte";
import { expect, onTestFinished, test, vi } from "vitest";
import { GetStatsResponseSchema } from "../../../protocol";
import { stats } from "../../server/transport";
import { ShownStatistics } from "./shown.svelte";

test("each read covers the time up to now, and a printer that is gone does not stay chosen", async () => {
  const now = Date.parse("2026-05-20T12:00Z");
  // Both the clock and the timers are faked, so `Date.now()` moves on exactly as far as `settle`
  // advances it.
  vi.useFakeTimers({ now });
  onTestFinished(() => void vi.useRealTimers());
  let ids = ["a", "b"];
  const getStats = vi.spyOn(stats, "getStats").mockImplementation(async () =>
    create(GetStatsResponseSchema, {
      printers: ids.map((printerId) => ({ printerId, printerName: printerId })),
    }),
  );
  // The first flush runs effects that are due, the timers then let the mocked answer arrive, and
  // the second flush applies what it changed.
  const settle = async (ms = 0) => {
    flushSync();
    await vi.advanceTimersByTimeAsync(ms);
    flushSync();
  };

  let shown!: ShownStatistics;
  // The constructor calls `$effect`, which needs an owner outside a component; the root's return
  // value ends it.
  const end = $effect.root(() => {
    shown = new ShownStatistics();
  });
  onTestFinished(end);
  await settle();
  shown.printer = "b";
  await settle();
  expect(shown.printers.map(({ printerId }) => printerId)).toEqual(["b"]);

  ids = ["a"];
  await settle(60_000);
  expect([shown.printer, shown.printers.length]).toEqual(["all", 1]);
  shown.period = "all";
  await settle();
  const month = 30 * 86_400_000;
  // Choosing a printer asks for nothing, as the read's key holds only the period.
  expect(getStats.mock.calls.map(([{ from }]) => Number(from))).toEqual([
    now - month,
    now + 60_000 - month,
    0,
  ]);
});
