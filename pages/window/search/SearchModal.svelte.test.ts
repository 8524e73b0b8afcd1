// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import type { SearchResult } from "./results";
import SearchModal from "./SearchModal.svelte";

// The keys are dispatched as real events on the input, and what is lit is read through
// aria-activedescendant, so the link between field and list is tested along with the order.
test("the keys go round the results, each new text begins at the first, and Return opens what is lit", () => {
  // jsdom has no scrollIntoView, so a component that calls it would throw here.
  Element.prototype.scrollIntoView = vi.fn();
  const found = (title: string): SearchResult => ({
    id: `bed:${title}`,
    icon: "square.stack",
    title,
    kind: "Bed",
    where: "Beds",
  });
  const props = $state({
    query: "l",
    problem: "",
    results: ["Lamp", "Lid", "Lock"].map(found),
    start: { title: "Search", detail: "" },
    onpick: vi.fn(),
    onclose: vi.fn(),
  });
  const modal = mount(SearchModal, { target: document.body, props });
  flushSync();
  const field = document.querySelector("input") as HTMLInputElement;
  expect(document.activeElement).toBe(field);
  // Gives the title that is lit after the key, or undefined when the field points at nothing.
  const key = (name: string) => {
    field.dispatchEvent(new KeyboardEvent("keydown", { key: name, bubbles: true }));
    flushSync();
    const lit = document.getElementById(field.getAttribute("aria-activedescendant") ?? "");
    return lit?.querySelector(".title")?.textContent;
  };
  // Up from the first of three goes round to the last, and down from there comes back to the
  // first.
  expect([key("ArrowUp"), key("ArrowDown"), key("ArrowDown")]).toEqual(["Lock", "Lamp", "Lid"]);
  field.value = "lo";
  field.dispatchEvent(new Event("input", { bubbles: true }));
  // Shift moves nothing; it is pressed only to read what is lit.
  expect(key("Shift")).toBe("Lamp");
  // Others come before it.
  props.results = ["Loom", "Lamp", "Lid", "Lock"].map(found);
  flushSync();
  // Lamp now stands second, yet stays lit: the choice follows the result and not its position.
  key("Enter");
  expect(props.onpick).toHaveBeenLastCalledWith(found("Lamp"));
  props.onpick.mockClear();

  expect([key("ArrowUp"), key("ArrowUp")]).toEqual(["Loom", "Lock"]);
  // Lock was lit and is gone, so the choice falls back to the last that is left.
  props.results = props.results.slice(0, 3);
  key("Enter");
  expect(props.onpick).toHaveBeenCalledWith(found("Lid"));

  props.results = [];
  expect([key("ArrowDown"), key("Enter")]).toEqual([undefined, undefined]);
  // The one call is the earlier Lid; Return on an empty list picks nothing.
  expect(props.onpick).toHaveBeenCalledOnce();
  expect(document.body.textContent).toContain("Nothing found for “lo”");
  props.problem = "quarn is away";
  flushSync();
  expect(document.body.textContent).not.toContain("Nothing found");
  expect(document.body.textContent).toContain("quarn is away");
  unmount(modal);
});
