// @vitest-environment jsdom
import { flushSync } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { OlderPages, type Page } from "./older-pages.svelte";

/** A list of numbers, the newest first, of which the server gives three at a time. */
let newest: number;
let list = $state("");
let first = $state.raw<Page<number>>();
/**
 * Settles the latest `load`. It takes a promise, so that a test can also let the load fail.
 */
let answer: (page: Promise<Page<number>>) => void;
let older: OlderPages<number>;
let close: () => void;

/**
 * Gives up to three numbers under `n`: `below(10)` is 9, 8, 7 with `next` 7n, and `below(4)` is 3,
 * 2, 1 with `next` 0n, as nothing is older than 1.
 */
function below(n: number): Page<number> {
  const items = [n - 1, n - 2, n - 3].filter((one) => one > 0);
  const last = items.at(-1) ?? 1;
  return { items, next: BigInt(last > 1 ? last : 0) };
}

/**
 * The flush runs the effects at once; without it the next line of a test could still meet the
 * state from before the new first page.
 */
function grow(by: number) {
  newest += by;
  first = below(newest + 1);
  flushSync();
}

/**
 * A number may be in the first page and among the older ones at the same time; the set shows it
 * once.
 */
const shown = () => [...new Set([...(first?.items ?? []), ...older.items])];

/**
 * Effects outside a component need a root, and `close` ends it. `left` is what one opening leaves
 * to the next; by default it is a new object, so nothing carries over.
 */
function open(left = {}) {
  close = $effect.root(() => {
    older = new OlderPages({
      left,
      list: () => list,
      first: () => first,
      load: () =>
        new Promise((resolve) => {
          answer = resolve;
        }),
      keyOf: String,
    });
  });
  flushSync();
}

beforeEach(() => {
  newest = 9;
  list = "all";
  first = below(newest + 1);
  open();
});
afterEach(() => close());

/**
 * `more()` comes first, because `answer` belongs to the load it starts; waiting for `done` before
 * answering would never end.
 */
async function read(page = below(Number(older.next))) {
  const done = older.more();
  answer(Promise.resolve(page));
  await done;
}

test("what the first page pushes out stays, also while an older page is on its way", async () => {
  const done = older.more();
  // The first page goes from 9, 8, 7 to 11, 10, 9, so 8 and 7 are now in no page of the server
  // that was asked for and must be kept here.
  grow(2);
  answer(Promise.resolve(below(7)));
  await done;
  grow(1);
  expect(shown()).toEqual([12, 11, 10, 9, 8, 7, 6, 5, 4]);
  await read();
  expect(shown().at(-1)).toBe(1);
  expect(older.next).toBe(0n);
});

test("when more has come than a first page holds, older pages are read anew", async () => {
  await read();
  // The first page is now 13, 12, 11 and no longer reaches the old 9. Keeping the older items
  // would hide that 10 is missing, so reading starts again from 11n.
  grow(4);
  expect(shown()).toEqual([13, 12, 11]);
  expect(older.next).toBe(11n);
});

test("an older page of another list comes too late, and a failed one can be asked for again", async () => {
  const late = older.more();
  // The list changes before the answer is there, so 6, 5, 4 belong to a list no longer shown.
  list = "some";
  flushSync();
  answer(Promise.resolve(below(7)));
  await late;
  expect(older.items).toEqual([]);

  const failed = older.more();
  answer(Promise.reject(new Error("no luck")));
  // The failure does not reject here, it ends up in `problem`; `next` stays at 7n, so the same
  // page can be read after it.
  await failed;
  expect([older.problem, older.loading]).toEqual(["no luck", false]);
  await read();
  expect([older.problem, ...older.items]).toEqual(["", 6, 5, 4]);
});

test("who comes back to a list finds it read as far as it was", async () => {
  close();
  const left = {};
  open(left);
  await read();
  close();
  // While nothing is open, 7 drops out of the first page. It must still show up between 8 and 6
  // afterwards.
  grow(1);
  open(left);
  expect(shown()).toEqual([10, 9, 8, 7, 6, 5, 4]);
  close();
  list = "some";
  open(left);
  expect(older.items).toEqual([]);
});

test("older pages are read again when their items may have changed, and when one comes back", async () => {
  vi.useFakeTimers();
  let changes = $state(0);
  let marks = "";
  const source = {
    list: () => "all",
    first: () => ({ items: ["6", "5"], next: 5n }),
    load: async (before: bigint, count = 2) => {
      const items = [4, 3, 2, 1].filter((n) => n < before).slice(0, count);
      return { items: items.map((n) => n + marks), next: BigInt(items.at(-1) ?? 0) };
    },
    // Only the digit is the key, so "4" and "4 failed" are one item in two states.
    keyOf: (item: string) => item.slice(0, 1),
    changes: () => changes,
    left: {},
  };
  const open = () =>
    $effect.root(() => {
      pages = new OlderPages(source);
    });
  let pages!: OlderPages<string>;
  const leave = open();
  flushSync();
  await pages.more();
  await pages.more();
  marks = " failed";
  changes++;
  flushSync();
  await vi.advanceTimersByTimeAsync(5000);
  expect(pages.items).toEqual(["4 failed", "3 failed", "2 failed", "1 failed"]);
  leave();
  marks = "";
  const leaveAgain = open();
  flushSync();
  // Coming back needs no wait: the remembered items still say "failed", and are replaced without
  // the 5000 ms that a change may take.
  await vi.advanceTimersByTimeAsync(0);
  expect(pages.items).toEqual(["4", "3", "2", "1"]);
  leaveAgain();
  vi.useRealTimers();
});

test("what changes while older pages are read again is read as well", async () => {
  vi.useFakeTimers();
  let changes = $state(0);
  let mark = "";
  let pages!: OlderPages<string>;
  const leave = $effect.root(() => {
    pages = new OlderPages({
      list: () => "all",
      first: () => ({ items: ["3"], next: 3n }),
      load: async (before) => {
        // The mark is taken when the load begins, so an answer under way does not know of a later
        // change.
        const items = [`${before - 1n}${mark}`];
        // The answer is on its way while something changes.
        await new Promise((resolve) => setTimeout(resolve, 100));
        return { items, next: before - 1n === 1n ? 0n : before - 1n };
      },
      keyOf: (item) => item.slice(0, 1),
      changes: () => changes,
    });
  });
  flushSync();
  const read = pages.more();
  await vi.advanceTimersByTimeAsync(100);
  await read;
  const change = () => {
    changes++;
    flushSync();
  };
  change();
  // With the reading begun 5000 ms after the change, its load of 100 ms is half done when the mark
  // changes. The 5200 ms below leave room for another such wait and load.
  await vi.advanceTimersByTimeAsync(5050);
  mark = " failed";
  change();
  await vi.advanceTimersByTimeAsync(5200);
  expect(pages.items).toEqual(["2 failed"]);
  leave();
  vi.useRealTimers();
});

test("a page asked for while the older ones are read again leaves nothing out", async () => {
  vi.useFakeTimers();
  let all = [70, 60, 50, 40];
  let changes = $state(0);
  let pages!: OlderPages<number>;
  const leave = $effect.root(() => {
    pages = new OlderPages({
      list: () => "all",
      first: () => ({ items: [80], next: 80n }),
      load: async (before, count = 2) => {
        const items = all.filter((n) => n < before).slice(0, count);
        await new Promise((resolve) => setTimeout(resolve, 100));
        return { items, next: BigInt(items.at(-1) ?? 0) };
      },
      keyOf: String,
      changes: () => changes,
    });
  });
  flushSync();
  void pages.more();
  await vi.advanceTimersByTimeAsync(100);
  // One that was already there is now among them.
  all = [75, ...all];
  changes++;
  flushSync();
  await vi.advanceTimersByTimeAsync(5050);
  // Reading again from 80n gives 75 and 70, where it gave 70 and 60 before. A page read from the
  // old `next` of 60n would start at 50 and lose 60, so this one has to go on from 70n.
  void pages.more();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(pages.items).toEqual([75, 70, 60, 50]);
  leave();
  vi.useRealTimers();
});
