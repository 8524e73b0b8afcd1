// @vitest-environment jsdom
import { flushSync } from "svelte";
import { expect, test, vi } from "vitest";
import type { ComputerFacts } from "../../bridge/records";
import { setComputer } from "../data/computer.svelte";
import { HostStart } from "./host-start.svelte";

test("an answer that comes once nobody waits any more is followed by no other question", async () => {
  vi.useFakeTimers();
  // Holds the resolver of each question, so the test decides when an answer comes and can count
  // the questions.
  const answers: ((trouble: string) => void)[] = [];
  vi.stubGlobal("quarn", {
    hostTrouble: () => new Promise((answer) => answers.push(answer)),
  });
  setComputer({ hosting: true } as ComputerFacts);

  let start: HostStart | undefined;
  const leave = $effect.root(() => {
    start = new HostStart();
  });
  flushSync();
  await vi.advanceTimersByTimeAsync(4000);
  answers[0]?.("No room left.");
  await vi.advanceTimersByTimeAsync(2000);
  // The first question went out at 4000 ms and the second 2000 ms after its answer.
  expect([answers.length, start?.problem]).toEqual([2, "No room left."]);
  // The second question is still open here, so clearing the timer cannot stop the loop; only the
  // `here` flag can.
  leave();
  answers[1]?.("");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(answers).toHaveLength(2);
  vi.useRealTimers();
});
