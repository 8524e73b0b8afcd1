// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { Browser } from "./browser.svelte";
import type { FileItem } from "./items";
import { press } from "./keys";
import type { Page } from "./page";
import { one } from "./picks";
import { Shown } from "./shown.svelte";

/**
 * The falling `changed` gives the order the tests count on: the folder, then a, b, c, d. "in" is
 * seen only inside the folder or where the tree is open.
 */
const ITEMS: FileItem[] = [
  { id: "f", name: "Folder", folder: true, changed: 0, added: 0 },
  { id: "in", parent: "f", name: "Inside", changed: 0, added: 0 },
  { id: "a", name: "Arm", changed: 3, added: 0 },
  { id: "b", name: "Arrow", changed: 2, added: 0 },
  { id: "c", name: "Box", changed: 1, added: 0 },
  { id: "d", name: "Box lid", changed: 0, added: 0 },
];

function browse(page: Partial<Page> = {}) {
  const shown = new Shown();
  const browser = new Browser("list", shown, {
    ...page,
    // The spread above reads a getter just once. Asking `page` each time lets a test change its
    // items later.
    get items() {
      return page.items ?? ITEMS;
    },
  });
  /** Presses a key, and gives what is picked then; nothing where the key went on to the page. */
  const key = (name: string, held: KeyboardEventInit = {}, timeStamp = 0) => {
    const event = new KeyboardEvent("keydown", { key: name, ...held });
    // An event's own time cannot be set when it is made, and the pauses between typed letters are
    // measured by it.
    Object.defineProperty(event, "timeStamp", { value: timeStamp });
    return press(browser, event) ? [...shown.picks.picked].join("") : undefined;
  };
  return { shown, browser, key };
}

test("keys walk, open, pick and search, and go on to the page where they mean nothing", () => {
  const onopen = vi.fn();
  const { shown, key } = browse({ onopen });
  expect([
    key("Escape"),
    key("Enter"),
    key("F2"),
    key("ArrowLeft"),
    key(" "),
    key("x", { altKey: true }),
  ]).toEqual(Array(6).fill(undefined));
  // With no focus yet, the first press lands on the first item. Shift then extends the picks from
  // a to b instead of moving on.
  expect([key("ArrowDown"), key("ArrowDown"), key("ArrowDown", { shiftKey: true })]).toEqual([
    "f",
    "a",
    "ab",
  ]);
  key("Enter");
  expect(onopen.mock.lastCall?.[0].map(({ id }: FileItem) => id)).toEqual(["a", "b"]);
  // The second press is a held key repeating and must open nothing, which leaves two calls: Enter
  // and the first Ctrl+O.
  for (const repeat of [false, true]) key("o", { ctrlKey: true, repeat });
  expect(onopen).toHaveBeenCalledTimes(2);
  // The letters stand in the order the set holds them, not that of the list. The first Escape
  // clears the picks; the second finds none and goes on to the page.
  expect([key("a", { ctrlKey: true }), key("Escape"), key("Escape")]).toEqual([
    "bfacd",
    "",
    undefined,
  ]);

  // Typed at once, letters are one name's beginning; after a pause a new one begins.
  expect([key("a", {}, 2000), key("R", {}, 2900), key("r", {}, 3800), key("b", {}, 5000)]).toEqual([
    "a",
    "a",
    "b",
    "c",
  ]);
  // The blank counts as part of a name once one is begun: "box" still finds Box, but "box " fits
  // only Box lid.
  const names = [..."box l"].map((letter, i) => key(letter, {}, 7000 + i));
  expect(names).toEqual(["c", "c", "c", "d", "d"]);
  // In a folder that was just opened by its name, the next name begins at once.
  expect([key("f", {}, 9000), key("Enter"), key("i", {}, 9300)]).toEqual(["f", "", "in"]);
  expect(shown.folder).toBe("f");
  // Going up picks the folder one came from, so that the keys go on from there.
  expect([key("ArrowUp", { metaKey: true }), shown.folder]).toEqual(["f", ""]);
});

test("the arrow keys open and close folders of the tree", () => {
  const { shown, key } = browse();
  shown.view = "tree";
  shown.picks = one("f");
  // Right opens the folder and Down enters it. The first Left goes from the file to the folder
  // around it, and the second closes that folder.
  expect([key("ArrowRight"), key("ArrowDown"), key("ArrowLeft"), key("ArrowLeft")]).toEqual([
    "f",
    "in",
    "f",
    "f",
  ]);
  // Left on a closed folder with none around it does nothing and is passed on. Down then skips
  // what the closed folder hides.
  expect([[...shown.open], key("ArrowLeft"), key("ArrowDown")]).toEqual([[], undefined, "a"]);
});

test("a name is handed over once, though its field commits again as it goes", () => {
  const onrename = vi.fn();
  const { browser } = browse({ onrename });
  const type = (name: string, end: () => void) => {
    browser.naming.begin(ITEMS[2] as FileItem);
    browser.naming.draft = name;
    end();
    // Stands for the field's own commit as it loses the focus. It must find nothing left to do,
    // even after a cancel.
    browser.naming.commit();
  };
  const commit = () => browser.naming.commit();
  type("Arm", commit);
  type("Wing", () => browser.naming.cancel());
  type("  ", commit);
  type("  Leg ", commit);
  // The same name, a cancelled one and a blank one are not handed over; the fourth is, with its
  // blanks cut off.
  expect(onrename.mock.calls).toEqual([["a", "Leg"]]);
  // It is called that from then on, also while nobody has taken it.
  type("Leg", commit);
  // The item still says Arm, but it was last named Leg, so this counts as a change.
  type("Arm", commit);
  expect(onrename.mock.calls.slice(1)).toEqual([["a", "Arm"]]);
});

test("a new folder is named once it is listed, also by what is typed before", async () => {
  // Reactive, so that the listing derived from it follows when the new folder is added.
  let items = $state.raw(ITEMS);
  const onnewfolder = vi.fn(async () => "new");
  const onrename = vi.fn();
  const { browser, shown, key } = browse({
    get items() {
      return items;
    },
    onnewfolder,
    onrename,
  });
  const list = () => {
    items = [...ITEMS, { id: "new", name: "New folder", folder: true, changed: 0, added: 0 }];
    browser.naming.greet();
    return [browser.naming.id, browser.naming.draft, shown.picks.focus];
  };
  const make = async (...keys: string[]) => {
    items = ITEMS;
    shown.picks = one("a");
    browser.naming.cancel();
    browser.naming.newFolder();
    for (const name of keys) key(name);
    await vi.waitFor(() => expect(onnewfolder).toHaveBeenLastCalledWith("", "New folder"));
    // The folder has its id by now but is not listed yet, so naming must not begin.
    browser.naming.greet();
    expect(browser.naming.id).toBeUndefined();
  };
  await make();
  expect(list()).toEqual(["new", "New folder", "new"]);
  await make("B", "o", "z", "Backspace");
  // Keys typed before the folder is listed are gathered, Backspace included, and become the draft.
  expect(list()).toEqual(["new", "Bo", "new"]);
  await make("B", "o", "x", "Enter", "b");
  // Enter ended the name before there was an item for it, so it is handed over at listing without
  // a field. The "b" after it is ordinary typing: it picks Box, and the new folder must not take
  // the focus away.
  expect(list()).toEqual([undefined, "Bo", "c"]);
  expect(onrename.mock.calls).toEqual([["new", "Box"]]);
  expect(browse().browser.naming.newFolder()).toBe(false);
});

test("what is taken by a key is put into the folder open then", () => {
  const onmove = vi.fn();
  const { shown, key } = browse({ onmove });
  const command = { ctrlKey: true };
  // With nothing picked there is nothing to take, and with nothing taken nothing to put down, so
  // both keys go on to the page.
  expect([key("x", command), key("v", command)]).toEqual([undefined, undefined]);
  shown.picks = one("a");
  key("x", command);
  shown.folder = "f";
  key("v", command);
  // The first press used up what was taken, so this one moves nothing.
  key("v", command);
  expect(onmove.mock.calls).toEqual([[["a"], "f"]]);
});

test("only folders that may take them are lit by a drag that began here", () => {
  const onmove = vi.fn();
  const { browser, shown } = browse({ onmove });
  const event = () => {
    const drag = new Event("drag", { cancelable: true }) as DragEvent;
    return Object.assign(drag, { dataTransfer: { setData: () => {} } });
  };
  const over = (to: string | undefined) => {
    const drag = event();
    browser.moving.over(drag, to);
    // A browser allows a drop only where the drag-over event was cancelled, so this tells whether
    // the target would be lit.
    return drag.defaultPrevented;
  };
  expect(over("f")).toBe(false);
  shown.picks = one("c");
  browser.moving.start(event(), "a");
  // Refused are the top, where the item already is, a file, and no target at all. Only the folder
  // takes it.
  expect([over(""), over("b"), over(undefined), over("f")]).toEqual([false, false, false, true]);
  browser.moving.drop(event());
  // The drag began on a while c was picked, so a goes alone. Once dropped, nothing is held and the
  // folder is no longer lit.
  expect(onmove.mock.calls).toEqual([[["a"], "f"]]);
  expect(over("f")).toBe(false);
});
