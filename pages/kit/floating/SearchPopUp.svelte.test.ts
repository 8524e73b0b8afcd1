// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { afterEach, expect, test, vi } from "vitest";
import SearchPopUp from "./SearchPopUp.svelte";

/**
 * The disabled "PLA Basic" stands between two that can be chosen, so that keys, typing and pointer
 * each have to pass over it.
 */
const options = ["PETG", "PLA Basic", "PLA Matte", "ABS"].map((label) => ({
  value: label,
  label,
  disabled: label === "PLA Basic",
}));
const chosen = vi.fn();
let popUp: object | undefined;

function show(value?: string) {
  popUp = mount(SearchPopUp, {
    target: document.body,
    props: { options, value, onchange: chosen },
  });
  flushSync();
  return document.querySelector("button") as HTMLElement;
}
afterEach(() => popUp && unmount(popUp));

/** Presses a key where the focus is, and gives back what is lit then. */
function key(name: string) {
  // Sent to whatever has the focus, so a sequence of keys also proves that the focus moved as it
  // should.
  const event = new KeyboardEvent("keydown", { key: name, bubbles: true, cancelable: true });
  document.activeElement?.dispatchEvent(event);
  flushSync();
  return lit();
}
const lit = () => document.querySelector(".picked .words")?.textContent.trim();

test("driven by keys, from the button to the choice and back", () => {
  const button = show("PLA Matte");
  button.focus();
  expect(key("ArrowDown")).toBe("PLA Matte");
  expect(document.activeElement).toBe(document.querySelector("input"));
  // Up from "PLA Matte" skips the disabled "PLA Basic" and lands on "PETG".
  expect([key("ArrowUp"), key("PageDown"), key("Home")]).toEqual(["PETG", "ABS", "PETG"]);
  key("Escape");
  expect([lit(), document.activeElement]).toEqual([undefined, button]);

  // A letter opens it with that letter typed, and lights the first that can be chosen.
  expect(key("p")).toBe("PETG");
  const field = document.querySelector("input") as HTMLInputElement;
  expect(field.value).toBe("p");
  // Setting the value from code fires no event, so the input event is sent by hand. Two labels
  // match "pla", but the first of them is disabled, so "PLA Matte" is lit.
  field.value = "pla";
  field.dispatchEvent(new Event("input", { bubbles: true }));
  flushSync();
  expect(lit()).toBe("PLA Matte");
  key("Enter");
  expect(chosen).toHaveBeenCalledExactlyOnceWith("PLA Matte");
  expect([document.querySelector("input"), document.activeElement]).toEqual([null, button]);
});

test("rows that slide under a pointer at rest stay as they are", () => {
  show().click();
  flushSync();
  const rows = document.querySelectorAll("[role=option]");
  // `screenX` tells whether the pointer itself moved. Row 2 at an unchanged 5 has merely slid
  // under it, so "ABS" stays lit; at 6 the pointer did move, and row 2 is lit. Row 1 is disabled,
  // so even a real move to 7 leaves "PLA Matte" lit.
  const move = (row: number, screenX: number) => {
    rows[row]?.dispatchEvent(new MouseEvent("mousemove", { screenX, bubbles: true }));
    flushSync();
    return lit();
  };
  expect([move(3, 5), move(2, 5), move(2, 6), move(1, 7)]).toEqual([
    "ABS",
    "ABS",
    "PLA Matte",
    "PLA Matte",
  ]);
});
