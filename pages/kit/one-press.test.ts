// @vitest-environment jsdom
import { expect, test } from "vitest";
import { onePressEach } from "./one-press";

test("a double click and a held key press once, and each press of a stepper counts", () => {
  onePressEach();
  document.body.innerHTML = `
    <button id="off"></button><textarea id="text"></textarea>
    <div data-repeats><button id="more"></button><button id="fewer"></button></div>`;
  const heard: string[] = [];
  for (const element of document.querySelectorAll("[id]")) {
    const note = ({ type }: Event) => heard.push(`${element.id} ${type}`);
    for (const type of ["click", "dblclick", "keydown"]) element.addEventListener(type, note);
  }
  const at = (id: string) => document.getElementById(id);
  // Runs on through all cases, as does the click that the code remembers. A case starts afresh
  // because its first click has a detail of 1.
  let now = 0;
  const click = (id: string, init: MouseEventInit, pause = 100) => {
    now += pause;
    const event = new MouseEvent("click", { ...init, bubbles: true });
    // An event's own time can only be read, so a property on the event itself covers it.
    at(id)?.dispatchEvent(Object.defineProperty(event, "timeStamp", { value: now }));
  };
  const press = (...ids: string[]) => {
    for (const [i, id] of ids.entries()) click(id, { detail: i + 1 });
  };
  /** As soon as the next thing is there. */
  const clear = (...ids: string[]) => {
    // 400 ms lie between DOUBLE_MS and NEXT_MS: a second click on the same thing is dropped, one
    // on something new is not. The dropped one is not remembered, so "text" is measured from the
    // first "off", 800 ms before.
    for (const [i, id] of ids.entries()) click(id, { detail: i + 1 }, 400);
  };
  /** What stands elsewhere in the window comes under the pointer as the window grows. */
  const pressMoved = (...ids: string[]) => {
    // The pointer stays at 99 on the screen while clientY goes from 0 to 1, so the window has
    // moved by one pixel. That makes a second click of one whose detail is 1.
    for (const [clientY, id] of ids.entries()) click(id, { detail: 1, screenY: 99, clientY });
  };
  // It does not bubble, but a capturing listener on the window hears it all the same.
  const doubled = (id: string) => at(id)?.dispatchEvent(new MouseEvent("dblclick"));
  const hold = (id: string, key: string) => {
    for (const repeat of [false, true])
      at(id)?.dispatchEvent(new KeyboardEvent("keydown", { key, repeat, bubbles: true }));
  };
  const cases: [() => unknown, string[]][] = [
    [() => press("off", "off"), ["off click"]],
    [() => press("off", "more"), ["off click"]],
    [() => clear("off", "off", "text", "more"), ["off click", "text click", "more click"]],
    [() => [press("off", "off"), doubled("off")], ["off click", "off dblclick"]],
    [() => [clear("off", "text"), doubled("text")], ["off click", "text click"]],
    [() => pressMoved("off", "text"), ["off click"]],
    [() => press("more", "more", "fewer"), ["more click", "more click", "fewer click"]],
    [() => hold("off", "Enter"), ["off keydown"]],
    [() => hold("off", "ArrowDown"), ["off keydown", "off keydown"]],
    [() => hold("text", "Enter"), ["text keydown", "text keydown"]],
  ];
  for (const [act, expected] of cases) {
    // Emptied, not replaced, as the listeners hold on to this very array.
    heard.length = 0;
    act();
    expect(heard).toEqual(expected);
  }
});

test("a text whose field is gone is typed on into nothing, until the person does something else", () => {
  onePressEach();
  const heard: string[] = [];
  document.body.onkeydown = ({ key }) => heard.push(key);
  const press = (...keys: string[]) => {
    for (const key of keys) {
      const at = document.activeElement;
      // Once the field is gone this is the body, so the keys go where a browser would send them.
      at?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    }
  };
  const type = (...keys: string[]) => {
    document.body.innerHTML = "<input>";
    document.querySelector("input")?.focus();
    press(...keys);
    document.body.innerHTML = "";
    // The keys typed in the field have bubbled to the body too, and do not count.
    heard.length = 0;
  };
  type("G", "a");
  press("r", "d", "Backspace", "Enter", "Escape", "a");
  // The first four are swallowed, each within 1500 ms of the one before. Escape gets through and
  // ends the text, so the "a" after it is heard as well.
  expect(heard).toEqual(["Escape", "a"]);
  type("G");
  document.body.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  press("a");
  expect(heard).toEqual(["a"]);
  // The field went by the person's own key.
  type("G", "Enter");
  press("a");
  expect(heard).toEqual(["a"]);
});
