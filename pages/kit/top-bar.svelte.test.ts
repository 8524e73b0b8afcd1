// @vitest-environment jsdom
import { flushSync } from "svelte";
import { afterEach, expect, test } from "vitest";
import { RenameEdit } from "./rename-edit.svelte";
import { topbar, useHead } from "./top-bar.svelte";

/**
 * The toolbar is shared by all tests here, so each page is closed after its test. `splice(0)` also
 * empties the list, and no page is closed again later.
 */
const closing: (() => void)[] = [];
afterEach(() => {
  for (const close of closing.splice(0)) close();
});

function page(read: Parameters<typeof useHead>[0], shown?: () => boolean): () => void {
  // Effects need an owner outside a component, and the flush runs them, so the toolbar is already
  // taken when `page` returns.
  const close = $effect.root(() => useHead(read, shown));
  closing.push(close);
  flushSync();
  return close;
}

test("the page shown last owns the toolbar, whatever order pages go in", () => {
  let kept = $state(true);
  page(
    () => ({ title: "Bed" }),
    () => kept,
  );
  const queue = page(() => ({ title: "Queue" }));
  kept = false;
  flushSync();
  expect(topbar.head.title).toBe("Queue");
  // Being shown again reads a new head, and that makes the effect take the toolbar back from the
  // later page.
  kept = true;
  flushSync();
  expect(topbar.head.title).toBe("Bed");
  // The toolbar belongs to the other page by now, so this clean-up must not blank it.
  queue();
  expect(topbar.head.title).toBe("Bed");
});

test("a page that goes leaves the toolbar blank", () => {
  const close = page(() => ({ title: "Queue" }));
  close();
  expect(topbar.head.title).toBe("");
});

test("an open rename ends for the thing it began with", () => {
  const bed = $state({ id: "a", name: "Fronts", parts: 3 });
  const named: string[][] = [];
  page(() => ({
    title: bed.name,
    subtitle: `${bed.parts} parts`,
    rename: { of: bed.id, value: bed.name, onchange: (name) => named.push([bed.id, name]) },
  }));
  const edit = new RenameEdit((rename, name) => rename.onchange(name));
  const begin = () => topbar.head.rename && edit.begin(topbar.head.rename);

  begin();
  edit.text = " Drawers ";
  // Each change gives a new head and a new `rename`, but `of` stays "a", so the edit stays open.
  for (const parts of [4, 5, 6]) {
    bed.parts = parts;
    flushSync();
  }
  expect(edit.open).toBe(true);
  // The new id ends the edit while `onchange` still sees the old one, so "Drawers" goes to "a" and
  // not to "b".
  Object.assign(bed, { id: "b", name: "Clips" });
  flushSync();
  expect(edit.open).toBe(false);
  edit.end(true);
  expect(named).toEqual([["a", "Drawers"]]);

  begin();
  edit.text = "Other";
  edit.end(false);
  begin();
  // Trimmed, this is the name it has already, so nothing is reported.
  edit.text = " Clips ";
  edit.end(true);
  expect(named).toHaveLength(1);
});
