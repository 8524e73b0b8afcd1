/*
 * Runs `hostHere` against a stubbed bridge and a fake clock: first with a start that is refused,
 * then with one after which nothing happens.
 */
import { expect, test, vi } from "vitest";
import { Command } from "../../kit/command.svelte";
import { hostHere } from "./hosting-here";

test("a start that is refused, or that never comes, is told and can be tried again", async () => {
  vi.useFakeTimers();
  const useThisComputer = vi.fn().mockRejectedValueOnce(new Error("The disk is full"));
  vi.stubGlobal("window", { quarn: { useThisComputer } });
  const changing = new Command("quarn did not start");
  await hostHere(changing);
  expect([changing.busy, changing.refusal]).toEqual([false, "The disk is full"]);

  // The mock refuses only once, so this start goes through and the command stays busy until its 30
  // seconds are over, within the 60 advanced here.
  void hostHere(changing);
  expect([changing.busy, changing.refusal]).toEqual([true, ""]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([changing.busy, changing.refusal]).toEqual([false, expect.stringMatching(/^It is tried/)]);
  vi.useRealTimers();
});
