// @vitest-environment jsdom
import { flushSync } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Reader, type ReadOptions, read, type Source } from "./read.svelte";

beforeEach(() => {
  // The clock starts well above 0, so that an expected time such as 1_000_000 differs from the 0
  // of a slot that was never read.
  vi.useFakeTimers({ now: 1_000_000 });
});

/**
 * Each `mount` replaces this, so a test can end its reader early. Ending it clears the period's
 * timer and takes the reader out of the set that the focus handler goes through.
 */
let unmount = () => {};
afterEach(() => {
  unmount();
  vi.useRealTimers();
});

/**
 * The root stands in for a component, since `read` makes effects. The flush runs the one that
 * starts the first read.
 */
function mount<T>(source: () => Source<T> | undefined, options?: ReadOptions): Reader<T> {
  let reader!: Reader<T>;
  unmount = $effect.root(() => {
    reader = read(source, options);
  });
  flushSync();
  return reader;
}

/** Lets effects run and answers arrive. */
async function settle(ms = 0) {
  // Effects go first because they start the reads; the second flush runs those that the answers
  // have set off.
  flushSync();
  await vi.advanceTimersByTimeAsync(ms);
  flushSync();
}

test("it reads at once, when what it follows moves, and at its period", async () => {
  let counter = $state(0);
  // Only `load` looks at this, and it runs untracked, so moving it reads nothing.
  let other = $state(0);
  const load = vi.fn(async () => ({ other }));
  const reader = mount(() => ({ key: "a", load }), { follows: () => counter, every: 5000 });
  await settle();
  expect(reader.data).toEqual({ other: 0 });
  other++;
  await settle();
  expect(load).toHaveBeenCalledTimes(1);
  counter++;
  await settle();
  expect(load).toHaveBeenCalledTimes(2);
  // Two periods of 5000 ms add two reads to the two before.
  await settle(10_000);
  expect(load).toHaveBeenCalledTimes(4);
  unmount();
  await settle(10_000);
  expect(load).toHaveBeenCalledTimes(4);
});

test("the last answer of a group stays on show until the next key's comes", async () => {
  let search = $state("p");
  let group = $state("parts");
  let pause = 0;
  const source = () => {
    const found = search;
    // Slots outlive a test, so the tests use different keys. `found` ties each answer to its own
    // key, even if the search moves while it is on its way.
    return {
      key: `search/${found}`,
      load: async () => {
        await new Promise((resolve) => setTimeout(resolve, pause));
        return found;
      },
    };
  };
  const reader = mount(source, { keep: () => group });
  await settle();
  pause = 100;
  search = "pl";
  await settle();
  // "pl" has no answer yet, so "p" is shown with the time of its own read.
  expect([reader.data, reader.kept, reader.fresh?.at]).toEqual(["p", true, 1_000_000]);
  await settle(100);
  expect([reader.data, reader.kept]).toEqual(["pl", false]);
  search = "pla";
  // With another group the former answer no longer fits, and nothing is shown while "pla" is out.
  group = "beds";
  await settle();
  expect([reader.data, reader.loaded]).toEqual([undefined, false]);
});

test("a window that comes back reads again only what is old", async () => {
  const load = vi.fn(async () => 1);
  mount(() => ({ key: "focus", load }));
  await settle(59_000);
  dispatchEvent(new Event("focus"));
  expect(load).toHaveBeenCalledTimes(1);
  // The answer is now 61 s old, just over the limit of 60 s; at 59 s it was not yet read again.
  await settle(2000);
  // This holds for one look only: the first event finds the window hidden, the next finds it
  // visible.
  vi.spyOn(document, "hidden", "get").mockReturnValueOnce(true);
  document.dispatchEvent(new Event("visibilitychange"));
  expect(load).toHaveBeenCalledTimes(1);
  dispatchEvent(new Event("focus"));
  expect(load).toHaveBeenCalledTimes(2);
});

test("a read that failed is tried again until one succeeds, for as long as it is shown", async () => {
  const load = vi.fn(async () => "found");
  load.mockRejectedValueOnce(new Error("lost")).mockRejectedValueOnce(new Error("lost"));
  const reader = mount(() => ({ key: "lost", load }));
  // The reads fail at 0 and 5 s. The wait then doubles to 10 s, so the third is due at 15 s.
  await settle(14_000);
  expect([reader.data, load.mock.calls.length]).toEqual([undefined, 2]);
  await settle(60_000);
  expect([reader.data, load.mock.calls.length]).toEqual(["found", 3]);
  load.mockRejectedValueOnce(new Error("lost"));
  await reader.refresh();
  // The fourth read failed and is owed, but with no users left its timer asks for nothing.
  unmount();
  await settle(60_000);
  expect(load).toHaveBeenCalledTimes(4);
});

test("an unchanged answer redraws nothing but its age", async () => {
  // Each read gives a new array with equal content, so comparing by identity alone would draw it
  // again.
  const reader = mount(() => ({ key: "same", load: async () => [{ id: "a" }] }));
  await settle();
  const drawn = vi.fn();
  const stop = $effect.root(() => {
    $effect(() => drawn(reader.data));
  });
  await settle(1000);
  await reader.refresh();
  await settle();
  expect(reader.at).toBe(1_001_000);
  expect(drawn).toHaveBeenCalledTimes(1);
  // This root is the test's own, which `unmount` does not end.
  stop();
});

test("with nothing to read, a change is only sent", async () => {
  const reader = mount<string>(() => undefined);
  const send = vi.fn(async () => {});
  await reader.change((value) => value, send);
  await reader.refresh();
  expect(send).toHaveBeenCalledOnce();
  expect([reader.data, reader.fresh]).toEqual([undefined, undefined]);
});
