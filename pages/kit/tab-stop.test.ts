// @vitest-environment jsdom
import { expect, test } from "vitest";
import { rowBy, tabStop } from "./tab-stop";

/**
 * A MutationObserver hands over its records in a microtask queued at the change, so one queued
 * after the change resolves once the list has settled. Await it after each change, not before.
 */
const settled = () => new Promise<void>((resolve) => queueMicrotask(resolve));

test("the Tab key reaches the chosen row, else the first that can be pressed", async () => {
  const list = document.createElement("div");
  list.innerHTML = `
    <p>Cannot be pressed</p>
    <div id="a" role="option" tabindex="-1" aria-selected="false"></div>
    <p>Nor can this</p>
    <div id="b" role="option" tabindex="-1" aria-selected="false"></div>`;
  const row = (id: string) => list.querySelector(`#${id}`) as HTMLElement;
  const stops = () => [...list.querySelectorAll("[tabindex='0']")].map(({ id }) => id);

  const stop = tabStop(list);
  expect(stops()).toEqual(["a"]);
  row("b").setAttribute("aria-selected", "true");
  await settled();
  expect(stops()).toEqual(["b"]);
  row("b").remove();
  await settled();
  expect(stops()).toEqual(["a"]);
  stop();

  // This list has no role, so the climb from the first row ends at the detached root, where no
  // parent is left.
  expect(rowBy("ArrowUp", row("a"))).toBeUndefined();
});

test("arrows step over what cannot be pressed, and into wrappers", () => {
  document.body.innerHTML = `<i role="option"></i><div role="listbox">
    <p><i role="option"></i></p><b></b><p><i role="option"></i></p></div><i role="option"></i>`;
  // The options outside the listbox are left out of the names. They stand there to prove that no
  // key leads to them.
  const [, first, last] = document.querySelectorAll("i");
  for (const key of ["ArrowDown", "End"]) expect(rowBy(key, first as Element)).toBe(last);
  for (const key of ["ArrowUp", "Home"]) expect(rowBy(key, last as Element)).toBe(first);
  // The climb stops at the listbox itself, so the option right after it is not taken for a
  // neighbour.
  expect(rowBy("ArrowDown", last as Element)).toBeUndefined();
  expect(rowBy("ArrowUp", first as Element)).toBeUndefined();
});
