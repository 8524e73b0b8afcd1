// @vitest-environment jsdom
import { flushSync } from "svelte";
import { expect, test, vi } from "vitest";
import { say } from "./say";
import { sayFound } from "./say-found.svelte";

vi.mock("./say", () => ({ say: vi.fn() }));

test("how much was found is said once for each search and count, however often the list is read", () => {
  vi.useFakeTimers();
  let search = $state("");
  let list = $state.raw(["a", "b"]);
  // Outside a component an effect needs a root to own it; `stop` ends it.
  const stop = $effect.root(() =>
    sayFound(
      () => search,
      () => list.length,
    ),
  );
  const heard = (change = () => {}) => {
    vi.mocked(say).mockClear();
    change();
    // The effect has to run first, as it sets the timer that the next line runs out.
    flushSync();
    vi.runAllTimers();
    return vi.mocked(say).mock.calls.flat();
  };
  // Evaluated in order, each from the state the last one left. The copied list still holds two, so
  // the effect does not run again.
  expect([
    heard(),
    heard(() => (search = "re")),
    heard(() => (list = [...list])),
    heard(() => (search = "red")),
    heard(() => (list = ["a"])),
    heard(() => (list = [])),
  ]).toEqual([[], ["2 results"], [], ["2 results"], ["1 result"], ["Nothing found"]]);
  stop();
  vi.useRealTimers();
});
