// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Layer, openLayer } from "./layers";

/**
 * The names of the layers not yet closed, oldest first, as the tests see them.
 */
let open: string[];
/**
 * What `openLayer` gave back for each layer. Its list belongs to the module and outlives a test,
 * so emptying the document would not take the layers off it.
 */
let ends: (() => void)[];

/** Opens a layer with a button in it; the panel of a sheet lies in a veil. */
function show(
  name: string,
  kind: Layer["kind"],
  into: Element = document.body,
  more: Partial<Layer> = {},
) {
  const veil = document.createElement("div");
  veil.innerHTML = `<div id="${name}"><button>first</button><button>last</button></div>`;
  into.append(veil);
  const panel = veil.firstElementChild as HTMLElement;
  // The layer ends while its panel is still in the document: `openLayer` looks whether the focus
  // lies in the panel to decide if it must be given back.
  const close = () => {
    end();
    veil.remove();
    open = open.filter((one) => one !== name);
  };
  const end = openLayer({ kind, panel, close, ...more });
  ends.push(end);
  open.push(name);
  return panel;
}

/**
 * Gives the event back so that a test can see from `defaultPrevented` whether a layer kept the
 * key.
 */
function key(name: string, at: Element = document.body, more: KeyboardEventInit = {}) {
  const event = new KeyboardEvent("keydown", {
    key: name,
    bubbles: true,
    cancelable: true,
    ...more,
  });
  at.dispatchEvent(event);
  return event;
}

/**
 * Both events are needed: menus and popovers close on `pointerdown`, while a sheet whose veil is
 * pressed only then starts to wait for the `mousedown` that closes it.
 */
function press(at: Element) {
  at.dispatchEvent(new MouseEvent("pointerdown", { bubbles: true }));
  at.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
}

beforeEach(() => {
  open = [];
  ends = [];
  // The input stands for a field of the page that lies behind whatever a test opens.
  document.body.innerHTML = "<main><h1>Beds</h1><input></main>";
});
afterEach(() => {
  for (const end of ends) end();
});

test("Escape closes one layer at a time, and reaches the page only from a menu", () => {
  show("outer", "sheet");
  show("inner", "sheet");
  show("menu", "menu");
  show("refusal", "refusal");
  let heard = 0;
  const page = () => heard++;
  // Added after the listeners of `layers.ts`, which are there from its import, so a key consumed
  // by those never gets here. Of the four presses only the one that closes the menu is let
  // through.
  addEventListener("keydown", page);
  const left = [0, 1, 2, 3].map(() => {
    key("Escape");
    return open.join(" ");
  });
  removeEventListener("keydown", page);
  expect(left).toEqual(["outer inner menu", "outer inner", "outer", ""]);
  expect(heard).toBe(1);
});

test("a refusal takes Escape before the focused field, which takes it before a sheet", () => {
  show("sheet", "sheet");
  show("refusal", "refusal");
  const field = document.querySelector("input") as HTMLInputElement;
  let heard = 0;
  // The refusal is served in the capture phase on the document, before the field hears anything.
  // The sheet is served on the window while the event bubbles, so a field that stops the second
  // Escape keeps the sheet open.
  field.addEventListener("keydown", (event) => {
    heard++;
    event.stopPropagation();
  });
  key("Escape", field);
  expect([heard, open]).toEqual([0, ["sheet"]]);
  key("Escape", field);
  expect([heard, open]).toEqual([1, ["sheet"]]);
});

test("a press outside closes what it is outside of", () => {
  const popover = show("popover", "popover");
  const sheet = show("sheet", "sheet");
  // Opened inside the panel of the sheet, so a press on the menu is inside both, and one on the
  // veil is outside the menu only.
  const menu = show("menu", "menu", sheet);

  press(menu);
  expect(open).toEqual(["popover", "sheet", "menu"]);
  // The press that closes the menu leaves the sheet with what was typed in it.
  press(sheet.parentElement as Element);
  expect(open).toEqual(["popover", "sheet"]);
  // With no menu left to close, the same press now closes the sheet. It ends there: the popover
  // under the sheet does not count it as a press outside.
  press(sheet.parentElement as Element);
  expect(open).toEqual(["popover"]);
  press(popover);
  expect(open).toEqual(["popover"]);
  press(document.body);
  expect(open).toEqual([]);
});

test("what keeps the focus behind a sheet hears no key, and what is open over the sheet does", () => {
  const heard: string[] = [];
  const listen = (at: Element) =>
    at.addEventListener("keydown", (event) => heard.push((event as KeyboardEvent).key));
  const field = document.querySelector("input") as HTMLInputElement;
  listen(field);
  key("a", field);
  const sheet = show("sheet", "sheet");
  const menu = show("menu", "menu");
  for (const panel of [sheet, menu]) listen(panel);
  // The field lies in neither the sheet nor the menu above it, so Enter is consumed and missing
  // from `heard`. The "a" came before the sheet was open.
  expect(key("Enter", field).defaultPrevented).toBe(true);
  key("b", sheet);
  key("c", menu);
  expect(heard).toEqual(["a", "b", "c"]);
});

test("arrows lead from the button of an open menu into it, and the list around hears none", () => {
  const list = document.querySelector("main") as HTMLElement;
  const trigger = document.createElement("button");
  list.append(trigger);
  const heard: string[] = [];
  list.addEventListener("keydown", (event) => heard.push(event.key));
  // No menu is open yet, so this first arrow reaches the list.
  key("ArrowDown", trigger);
  const menu = show("menu", "menu", list, { trigger });
  // Now the same key is consumed on its way down and moves the focus to the first entry instead.
  key("ArrowDown", trigger);
  expect(document.activeElement?.textContent).toBe("first");
  // Enter is left alone because it has to press the button again. The arrow after it comes from
  // inside the menu, which handles its own arrows, and bubbles on to the list.
  key("Enter", trigger);
  key("ArrowUp", menu);
  expect(heard).toEqual(["ArrowDown", "Enter", "ArrowUp"]);
});

test("a paused popover stays, and leaves the key to others", () => {
  let paused = true;
  // The function is asked anew at each press and key, so changing the variable is enough to end
  // the pause.
  show("popover", "popover", document.body, { paused: () => paused });
  press(document.body);
  expect([key("Escape").defaultPrevented, open]).toEqual([false, ["popover"]]);
  paused = false;
  expect([key("Escape").defaultPrevented, open]).toEqual([true, []]);
});

test("Tab goes round in a sheet, and the focus returns to where it was", () => {
  const field = document.querySelector("input") as HTMLInputElement;
  field.focus();
  const sheet = show("sheet", "sheet");
  const [first, last] = [...sheet.querySelectorAll("button")];
  // The focus is still behind the sheet, so Tab fetches it to the first stop.
  key("Tab", field);
  expect(document.activeElement).toBe(first);
  key("Tab", first, { shiftKey: true });
  expect(document.activeElement).toBe(last);
  // Backwards from the last stop there is another one in the sheet, so the browser is left to move
  // the focus itself.
  expect(key("Tab", last, { shiftKey: true }).defaultPrevented).toBe(false);
  key("Escape", last);
  expect(document.activeElement).toBe(field);

  // Whoever types elsewhere by then goes on there.
  show("popover", "popover");
  const other = document.createElement("input");
  document.body.append(other);
  other.focus();
  // The focus is neither in the popover nor lost to the body when it closes, so it is not taken
  // back to the first field.
  key("Escape", other);
  expect(open).toEqual([]);
  expect(document.activeElement).toBe(other);
});
