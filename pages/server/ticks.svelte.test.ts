// @vitest-environment jsdom
import { flushSync } from "svelte";
import { expect, test } from "vitest";
import { Ticks } from "./ticks.svelte";

test("who follows one id hears of that id alone", () => {
  const ticks = new Ticks();
  const seen: number[] = [];
  const stop = $effect.root(() => {
    // Runs at the first flush and reads 0. The tick of "b" must not run it again, so only the 1 of
    // "a" follows.
    $effect(() => void seen.push(ticks.get("a")));
  });
  flushSync();
  ticks.tick("b");
  flushSync();
  ticks.tick("a");
  flushSync();
  expect(seen).toEqual([0, 1]);
  stop();
});
