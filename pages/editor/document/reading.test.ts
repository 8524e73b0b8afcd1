/*
 * Asks for a second read 0 to 19 microtask turns after a first one starts, and checks that each
 * such request makes the plates be read anew.
 */
import { expect, test } from "vitest";
import type { EditedPlates } from "./edited-plates.svelte";
import { Reading } from "./reading.svelte";
import type { Saving } from "./saving.svelte";

test("what is heard of at the very moment at which a read ends is read as well", async () => {
  let reads = 0;
  const plates = {
    read: async () => ++reads,
    turn: async (work: () => unknown) => work(),
    take: async () => {},
  };
  const settled = { settled: true };
  const reading = new Reading(plates as unknown as EditedPlates, settled as Saving);
  const missed: number[] = [];
  for (let moment = 0; moment < 20; moment++) {
    const earlier = reading.read();
    // Every await yields one microtask turn, so no timers are needed to step through the first
    // read's end.
    for (let i = 0; i < moment; i++) await undefined;
    const before = reads;
    await reading.read();
    // An unchanged count means the request joined a run that had already stopped looking for more.
    if (reads === before) missed.push(moment);
    await earlier;
  }
  expect(missed).toEqual([]);
});
