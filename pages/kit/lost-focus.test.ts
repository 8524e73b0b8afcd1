// @vitest-environment jsdom
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { catchLostFocus } from "./lost-focus";

// Once is enough: the listeners are on the window, so they outlive the body that is written anew
// before each test.
beforeAll(catchLostFocus);
beforeEach(() => {
  document.body.innerHTML = `<header><button id="back">Back</button><h1>Printers</h1></header><main>
    <section id="plate"><h2>Plate</h2><p><button id="clear">Clear</button></p></section>
    <section><h2>Other</h2></section>
    <article><button>Alder</button><button id="clear-alder">Clear</button></article>
    <ul>${[1, 2, 3].map((n) => `<li id="n${n}"><h3>Notice ${n}</h3><button>Resume</button></li>`).join("")}</ul>
    <div id="rows" role="listbox">${["a", "b", "c"]
      .map((id) => `<p><i id="${id}" role="option" tabindex="-1">${id}<button>×</button></i></p>`)
      .join("")}</div></main>`;
});

const at = (selector: string) => document.querySelector(selector) as HTMLElement;
/**
 * Long enough for the microtask and the timer without delay that give the focus on, and far short
 * of the 1000 ms after which a disabled control is given up.
 */
const settled = () => new Promise((done) => setTimeout(done, 20));
/** Does something to the element with the focus: a browser first takes the focus from it, and tells so. */
async function take(change: (element: HTMLElement) => void) {
  // Kept from before the blur, after which the body is the active element.
  const element = document.activeElement as HTMLElement;
  element.blur();
  // Has to follow the blur in the same task: a microtask then compares the control and what stands
  // beside it with how they were at the blur.
  change(element);
  await settled();
  // With the focus on nothing this is the text of the whole body, so an exact text also proves
  // that the focus was given on.
  return document.activeElement?.textContent;
}

test.each<[string, string, (element: HTMLElement) => void, string]>([
  ["what took its place", "#clear", (it) => it.replaceWith(link("Undo")), "Undo"],
  ["that, though it came first", "#clear", comeFirst, "Undo"],
  ["the heading of what it stood in", "#clear", (it) => it.parentElement?.remove(), "Plate"],
  ["that, and not to a choice", "#clear", (it) => it.replaceWith(choices()), "Plate"],
  ["the page's heading", "#clear", () => at("#plate").remove(), "Printers"],
  ["the page's, though it stands below", "#back", (it) => it.remove(), "Printers"],
  ["what names one of several", "#clear-alder", (it) => it.remove(), "Alder"],
  ["the next of its list", "#n2 button", () => at("#n2").remove(), "Notice 3"],
  ["the last one there is", "#n3 button", () => at("#n3").remove(), "Notice 2"],
  ["the next row", "#b", (it) => it.parentElement?.remove(), "c×"],
  ["the row that it stood in", "#b button", (it) => it.remove(), "b"],
  [
    "itself, where it was moved",
    "#a button",
    () => at("#rows").append(at("#a").parentElement ?? ""),
    "×",
  ],
])("a focus that is lost goes to %s", async (_, lost, change, heir) => {
  at(lost).focus();
  expect(await take(change)).toBe(heir);
});

test("one that is disabled for a while has the focus back, unless the person went elsewhere", async () => {
  const button = at("#clear") as HTMLButtonElement;
  const whileDisabled = async (meanwhile: () => void) => {
    button.focus();
    // The body is active while the button is off, and its text holds the page's heading.
    expect(await take(() => (button.disabled = true))).toContain("Printers");
    meanwhile();
    button.disabled = false;
    await settled();
    return document.activeElement;
  };
  expect(await whileDisabled(() => {})).toBe(button);
  expect(await whileDisabled(() => at("#a").focus())).toBe(at("#a"));
  // An event made by a script moves no focus, so the body stays active. The press still ends the
  // wait, and the button does not get the focus back.
  expect(
    await whileDisabled(() => at("h2").dispatchEvent(new Event("pointerdown", { bubbles: true }))),
  ).toBe(document.body);

  // One that stays disabled was pressed for the last time.
  button.focus();
  await take(() => (button.disabled = true));
  // The button is given up only after 1000 ms, which is also how long waitFor tries by default,
  // hence the longer limit.
  await vi.waitFor(() => expect(document.activeElement).toBe(at("h2")), 5000);
});

test("who presses beside a control leaves it, and who comes back from another window finds it gone", async () => {
  at("#clear").focus();
  at("#clear").blur();
  await settled();
  // The button can still take the focus and its neighbours are the same, so it counts as left by
  // the person, not as taken.
  expect(document.activeElement).toBe(document.body);

  at("#clear").focus();
  // The window is left: its page keeps the focus, and is told nothing more.
  at("#clear").dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  at("#clear").remove();
  // The button was still the active element at its focusout, so leading on was put off until this
  // event.
  dispatchEvent(new FocusEvent("focus"));
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe("Plate"));
});

function comeFirst(element: HTMLElement): void {
  // The place was noted when the button got the focus, before the link was there. So the link
  // counts as new although it comes before the button goes.
  element.after(link("Undo"));
  element.remove();
}

function choices(): HTMLElement {
  const colors = document.createElement("div");
  colors.innerHTML = `<button role="radio">Red</button>
    <p role="option" tabindex="-1">Blue</p><p role="option" tabindex="-1">Green</p>`;
  return colors;
}

function link(text: string): HTMLElement {
  const link = document.createElement("a");
  // A link without an address cannot take the focus.
  link.href = "#";
  link.textContent = text;
  return link;
}
