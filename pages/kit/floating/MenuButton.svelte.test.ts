// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { afterEach, expect, test } from "vitest";
import Confirm from "./Confirm.svelte";
import MenuButton from "./MenuButton.svelte";
import { refuse } from "./refusals";
import { shownRefusal } from "./shown-refusal.svelte";

/**
 * Each test mounts one component into this, and `afterEach` unmounts it, so its listeners and
 * whatever it put into the document are gone before the next test.
 */
let widget: object | undefined;
afterEach(() => widget && unmount(widget));

/**
 * Takes the last button whose trimmed text is exactly these words, so one added further down the
 * document wins over an earlier namesake. Without a match nothing is clicked, and only the test's
 * later expectations fail. The flush brings the document up to date before they run.
 */
const press = (words: string) => {
  const buttons = [...document.querySelectorAll("button")];
  buttons.findLast((button) => button.textContent.trim() === words)?.click();
  flushSync();
};

test("a refused menu item says so at the menu's button", async () => {
  const onclick = async () => {
    throw new Error("No printer is free");
  };
  const items = [{ label: "Print", onclick }];
  widget = mount(MenuButton, { target: document.body, props: { label: "Actions", items } });
  flushSync();
  press("Actions");
  press("Print");
  // The item's handler rejects in a microtask, so the refusal is not there yet when `press`
  // returns. Two turns let the rejection arrive.
  await Promise.resolve();
  await Promise.resolve();
  const at = document.querySelector(".menu-button");
  expect(shownRefusal.current).toEqual({ at, text: "No printer is free" });
  expect(document.querySelector("[role=menu]")).toBeNull();
});

test("a question in a pressable row is asked over the window, where answers do not press the row", () => {
  const row = document.createElement("div");
  document.body.append(row);
  let [pressed, confirmed] = [0, 0];
  widget = mount(Confirm, {
    target: row,
    props: { label: "Delete", question: "Delete it?", action: "Yes", onconfirm: () => confirmed++ },
  });
  press("Delete");
  // Added only after the question is open: the press on "Delete" lies in the row, bubbles to it
  // and would be counted.
  row.addEventListener("click", () => pressed++);
  expect(row.querySelector("[role=dialog]")).toBeNull();
  expect(document.activeElement?.textContent.trim()).toBe("Cancel");
  press("Yes");
  expect([pressed, confirmed, document.querySelector("[role=dialog]")]).toEqual([0, 1, null]);
});

test("what is refused in a sheet can be put away", () => {
  const props = { label: "Delete", question: "Delete it?", action: "Yes", onconfirm: () => {} };
  widget = mount(Confirm, { target: document.body, props });
  press("Delete");
  // The focus is in the dialog by now, which is why the alert is looked for inside it.
  refuse(document.activeElement as Element, "It is printing");
  flushSync();
  const refusal = () => document.querySelector("[role=dialog] [role=alert]");
  expect(refusal()?.textContent).toContain("It is printing");
  refusal()?.querySelector("button")?.click();
  flushSync();
  expect(refusal()).toBeNull();
});
