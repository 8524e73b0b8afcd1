// @vitest-environment jsdom
import { createRawSnippet, flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import Table from "./Table.svelte";

// The row holds a button of its own, so events that bubble up from it must not count as opening
// the row.
test("a header sorts, and a row opens by itself but not by a control in it", () => {
  const onopen = vi.fn();
  const onsort = vi.fn();
  const target = document.createElement("div");
  const table = mount(Table<string>, {
    target,
    props: {
      label: "Printers",
      columns: [
        { key: "name", label: "Name", sortable: true },
        { key: "prints", label: "Prints", sortable: true },
      ],
      rows: ["Alder"],
      id: (name) => name,
      cell: createRawSnippet(() => ({ render: () => "<button>Color</button>" })),
      sort: { key: "name", descending: true },
      onsort,
      onopen,
    },
  });
  // Runs pending effects now, so that the table can be examined without waiting.
  flushSync();
  const orders = [...target.querySelectorAll("th")].map((one) => one.getAttribute("aria-sort"));
  expect(orders).toEqual(["descending", "none"]);
  // The second header belongs to "prints", which is not the column sorted by.
  target.querySelectorAll<HTMLElement>("th button")[1]?.click();
  expect(onsort).toHaveBeenCalledExactlyOnceWith("prints");

  const press = (where: string) => {
    // It must bubble to reach the row's handler from the button, and be cancelable for
    // defaultPrevented to show whether the key was taken.
    const key = new KeyboardEvent("keydown", { key: " ", bubbles: true, cancelable: true });
    target.querySelector(where)?.dispatchEvent(key);
    return key.defaultPrevented;
  };
  target.querySelector<HTMLElement>("td button")?.click();
  // Space stays unprevented on the button, so the browser can still press it.
  expect([press("td button"), onopen.mock.calls]).toEqual([false, []]);
  expect([press("tbody tr"), onopen.mock.calls]).toEqual([true, [["Alder"]]]);
  unmount(table);
});
