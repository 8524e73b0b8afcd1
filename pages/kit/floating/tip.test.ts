// @vitest-environment jsdom
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { hide, type Tip, tip } from "./tip";

const bubble = () => document.querySelector<HTMLElement>(".tooltip:not([hidden])")?.textContent;
/**
 * Goes up with each event sent, so that none looks like one from a pointer lying still.
 */
let screenX = 0;
/** Whoever comes to an element moves on it. */
function send(at: Element, type: string, pointerType = "mouse") {
  const init = { pointerType, screenX: ++screenX, bubbles: type !== "pointerleave" };
  at.dispatchEvent(new PointerEvent(type, init));
  if (type === "pointerover") at.dispatchEvent(new PointerEvent("pointermove", init));
}

function element(value: Tip, text = "") {
  const button = document.createElement("button");
  button.textContent = text;
  document.body.append(button);
  let end = tip(value)(button);
  /** As the page toolkit does: the old words go, then the new ones come. */
  const change = (next: Tip) => {
    // Both steps run in one task: the check that the old end puts off to a microtask already finds
    // the new words and does not hide the tooltip.
    end?.();
    end = tip(next)(button);
  };
  // Wrapped, because `change` replaces the variable: this ends the newest attachment, not the
  // first.
  return { button, change, end: () => end?.() };
}

// One clock for all, which never goes back: the last tooltip counts for the next.
beforeAll(() => void vi.useFakeTimers());
// Clears what the last test left waiting or shown, then lets more than the 800 ms of the chain
// pass, so that each test begins with the full delay.
beforeEach(() => {
  hide();
  vi.advanceTimersByTime(1000);
});

test("shows after a rest, and the neighbour's at once", () => {
  const [one, two] = [
    element("One").button,
    element({ text: "Two", key: "⌘2", detail: "More" }).button,
  ];
  // The page was loaded under a pointer that has not moved since.
  one.dispatchEvent(new PointerEvent("pointerover", { screenX: 5, bubbles: true }));
  vi.advanceTimersByTime(300);
  expect(bubble()).toBeUndefined();

  send(document.body, "pointermove");
  // Coming to an element clears a timer already running, so the 300 ms count from here.
  send(one, "pointerover");
  vi.advanceTimersByTime(299);
  expect(bubble()).toBeUndefined();
  vi.advanceTimersByTime(1);
  expect(bubble()).toBe("One");

  send(one, "pointerleave");
  // Leaving hid the first tooltip just now, within the 800 ms in which the next needs no delay.
  send(two, "pointerover");
  expect(bubble()).toBe("Two (⌘2)More");

  send(two, "pointerdown");
  expect(bubble()).toBeUndefined();
  // At 801 ms the chain is over, so the pointerover below only starts the delay again.
  vi.advanceTimersByTime(801);
  send(two, "pointerover");
  expect(bubble()).toBeUndefined();
});

test("nothing of what slides under a pointer that lies still, until it moves", () => {
  const { button } = element("One");
  const at = (type: string, screenX: number) =>
    button.dispatchEvent(new PointerEvent(type, { screenX, screenY: 5, bubbles: true }));
  // Both events have the same place on the screen: the element came to the pointer, not the
  // pointer to it.
  at("pointermove", 5);
  at("pointerover", 5);
  vi.advanceTimersByTime(300);
  expect(bubble()).toBeUndefined();
  // This move begins the tooltip of the element that was held back, which still waits its 300 ms.
  at("pointermove", 6);
  vi.advanceTimersByTime(300);
  expect(bubble()).toBe("One");
});

test("never by touch, and only where the words are cut if so asked", () => {
  const { button } = element("One");
  send(button, "pointerover", "touch");
  vi.advanceTimersByTime(1000);
  expect(bubble()).toBeUndefined();

  const label = element({ text: "A long label", cut: true }, "A long label").button;
  send(label, "pointerover");
  vi.advanceTimersByTime(1000);
  expect(bubble()).toBeUndefined();
  // Without layout both widths are 0 and nothing is cut. 90 against 80 is more than the one pixel
  // of difference that isCut lets pass.
  vi.spyOn(label, "scrollWidth", "get").mockReturnValue(90);
  vi.spyOn(label, "clientWidth", "get").mockReturnValue(80);
  // The text is measured when the delay ends, and a tooltip that then stays away is not tried
  // again, so the pointer has to come once more.
  send(label, "pointerover");
  vi.advanceTimersByTime(1000);
  expect(bubble()).toBe("A long label");
});

test("one that follows the pointer goes with it, until the wheel is turned", () => {
  // jsdom would give a width of 0, and the tooltip's place is worked out from it.
  vi.spyOn(document.documentElement, "clientWidth", "get").mockReturnValue(500);
  const { button } = element({ text: "Turn it", follow: true });
  send(button, "pointerover");
  vi.advanceTimersByTime(300);
  const at = (clientX: number) => {
    button.dispatchEvent(
      new PointerEvent("pointermove", { clientX, screenX: clientX, bubbles: true }),
    );
    return document.querySelector<HTMLElement>(".tooltip")?.style.translate;
  };
  // Each move places the shown tooltip again at once, so no time has to pass between the two.
  expect([at(100), at(180)]).toEqual(["100px 8px", "180px 8px"]);
  button.dispatchEvent(new WheelEvent("wheel", { bubbles: true }));
  expect(bubble()).toBeUndefined();
});

test("words that change while it waits or shows are the new ones", async () => {
  const { button, change, end } = element("Open");
  send(button, "pointerover");
  change("Close");
  // The words are read when the delay ends, so the change made while it waited counts. The async
  // form also runs the microtask of the old end.
  await vi.advanceTimersByTimeAsync(300);
  expect(bubble()).toBe("Close");
  change("Closing");
  await Promise.resolve();
  expect(bubble()).toBe("Closing");
  end();
  // Ending only queues the check for lost words; the tooltip hides once that has run.
  await Promise.resolve();
  expect(bubble()).toBeUndefined();
});

test("names an element that has no name or text of its own", async () => {
  const name = (one: { button: Element }) => one.button.getAttribute("aria-label");
  const icon = element("Close");
  // "Done" is text of the element's own, so the second gets no label.
  expect([name(icon), name(element("Close", "Done"))]).toEqual(["Close", null]);
  icon.change("Open");
  expect(name(icon)).toBe("Open");
  icon.change(undefined);
  await Promise.resolve();
  expect(name(icon)).toBeNull();
  icon.button.setAttribute("aria-label", "Its own");
  icon.change("Close");
  // A label that the tooltip did not give is neither replaced nor taken away.
  expect(name(icon)).toBe("Its own");
});

test("goes once the element is pressed by a key, which clicks it", () => {
  const { button } = element("Filter");
  // Has the element match :focus-visible, which is asked before a focus begins a tooltip.
  vi.spyOn(button, "matches").mockReturnValue(true);
  button.focus();
  vi.advanceTimersByTime(300);
  expect(bubble()).toBe("Filter");
  // click() sends no pointerdown, so here it is the click listener that hides it.
  button.click();
  expect(bubble()).toBeUndefined();
});

test("Escape hides it and goes on, and shows none where the focus goes back to", () => {
  const { button } = element("One");
  vi.spyOn(button, "matches").mockReturnValue(true);
  send(button, "pointerover");
  vi.advanceTimersByTime(300);
  // The focus comes back during the keydown itself. The window's capture listener has by then
  // hidden the tooltip and noted the Escape, so this focus begins none.
  const heard = vi.fn(() => button.focus());
  button.addEventListener("keydown", heard);
  button.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
  vi.advanceTimersByTime(300);
  expect([bubble(), heard.mock.calls.length]).toEqual([undefined, 1]);
  // Ends the state that Escape set for the whole module, which would else keep the focus from
  // showing tooltips in later tests.
  button.dispatchEvent(new KeyboardEvent("keyup", { key: "Escape", bubbles: true }));
});

test("an attribute does for text, follows it, and goes with its element", async () => {
  const row = document.createElement("p");
  row.dataset.tip = "Dec 31";
  row.innerHTML = "<b>1 h ago</b>";
  document.body.append(row);
  // The pointer comes to the <b>, which has no words; the search goes up to the row that has them.
  send(row.firstElementChild as Element, "pointerover");
  vi.advanceTimersByTime(300);
  expect(bubble()).toBe("Dec 31");
  row.dataset.tip = "Jan 1";
  // The observer of the attributes reports in a microtask, so the new words stand only after this.
  await Promise.resolve();
  expect(bubble()).toBe("Jan 1");
  const at = Date.UTC(2026, 0, 2);
  // A time goes before data-tip, which is still set.
  row.dataset.at = String(at);
  await Promise.resolve();
  expect(bubble()).toBe(new Date(at).toLocaleString());
  row.remove();
  // No pointerleave is sent for the removed row; the next pointerover finds its owner gone from
  // the page and hides the tooltip.
  send(document.body, "pointerover");
  expect(bubble()).toBeUndefined();
});
