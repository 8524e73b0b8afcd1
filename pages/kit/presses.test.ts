// @vitest-environment jsdom
import { expect, test } from "vitest";
import { countPresses } from "./presses";

test("a double click and a held key press once, unless each press counts there", () => {
  countPresses();
  document.body.innerHTML = `
    <button id="off"></button><textarea id="text"></textarea><button id="switch" role="switch"></button>
    <div data-repeats><button id="more"></button><button id="fewer"></button></div>`;
  const heard: string[] = [];
  // The listeners sit on the elements, while countPresses listens on the window in the capture
  // phase, so an event it drops never gets here.
  for (const element of document.querySelectorAll("[id]")) {
    const note = ({ type }: Event) => heard.push(`${element.id} ${type}`);
    for (const type of ["click", "auxclick", "dblclick", "keydown"])
      element.addEventListener(type, note);
  }
  let now = 0;
  /** The second of two may reach something else: what stood there has gone, or it lies so far apart. */
  const press = (pause: number, ids: string[], apart = 0, button = 0) => {
    // All cases share the state of one countPresses call: the second's gap keeps a gesture from
    // being taken for a repeat of the one before.
    now += 1000;
    const click = button === 0 ? "click" : "auxclick";
    const isDouble = button === 0 && apart === 0;
    for (const [i, id] of ids.entries()) {
      // The order matters: pointerdown decides whether the press counts, and the click and
      // dblclick after it are judged by that.
      for (const type of ["pointerdown", click, ...(i === 1 && isDouble ? ["dblclick"] : [])]) {
        const clientX = i * apart;
        // A click with detail 0 is taken for a key's and let through, so detail starts at 1.
        const event = new MouseEvent(type, { button, clientX, detail: i + 1, bubbles: true });
        // The pause is worked out from timeStamp, which is read-only on an event, so an own
        // property has to cover it.
        Object.defineProperty(event, "timeStamp", { value: now });
        document.getElementById(id)?.dispatchEvent(event);
      }
      now += pause;
    }
  };
  const hold = (id: string, key: string) => {
    for (const repeat of [false, true]) {
      const event = new KeyboardEvent("keydown", { key, repeat, bubbles: true });
      document.getElementById(id)?.dispatchEvent(event);
    }
  };
  // From `off` to `switch` in 200 ms at one spot is another thing, sooner than 350 ms and nearer
  // than 12 pixels: the press is missed, and its click and dblclick both go. Twice on `off`, only
  // the second click goes.
  const cases: [() => void, string[]][] = [
    [() => press(200, ["off", "off"]), ["off click", "off dblclick"]],
    [() => press(200, ["off", "switch"]), ["off click"]],
    [() => press(200, ["switch", "switch"]), ["switch click", "switch click", "switch dblclick"]],
    [() => press(200, ["more", "fewer"]), ["more click", "fewer click", "fewer dblclick"]],
    // Whoever means each press takes a little longer.
    [() => press(400, ["off", "off"]), ["off click", "off click", "off dblclick"]],
    // Whoever clears a list goes on as soon as the next thing is there.
    [() => press(400, ["off", "text", "more"]), ["off click", "text click", "more click"]],
    [() => press(200, ["off", "more"], 40), ["off click", "more click"]],
    [
      () => press(200, ["off", "off", "more"], 0, 1),
      ["off auxclick", "off auxclick", "more auxclick"],
    ],
    [() => hold("off", "Enter"), ["off keydown"]],
    [() => hold("off", "ArrowDown"), ["off keydown", "off keydown"]],
    [() => hold("text", "Enter"), ["text keydown", "text keydown"]],
    [() => hold("more", " "), ["more keydown", "more keydown"]],
  ];
  for (const [act, expected] of cases) {
    heard.length = 0;
    act();
    expect(heard).toEqual(expected);
  }
});
