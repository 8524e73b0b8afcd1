import { expect, test, vi } from "vitest";
import { HostingHere } from "./hosting-here.svelte";

test("a start that is refused, or that never comes, is told and can be tried again", async () => {
  vi.useFakeTimers();
  const useThisComputer = vi.fn().mockRejectedValueOnce(new Error("The disk is full"));
  vi.stubGlobal("window", { quarn: { useThisComputer } });
  const hosting = new HostingHere();
  await hosting.start();
  expect([hosting.switching, hosting.problem?.title]).toEqual([false, "The disk is full"]);

  await hosting.start();
  expect([hosting.switching, hosting.problem]).toEqual([true, undefined]);
  vi.advanceTimersByTime(60_000);
  expect([hosting.switching, hosting.problem?.title]).toEqual([
    false,
    "quarn did not start on this computer",
  ]);
  vi.useRealTimers();
});
