// @vitest-environment jsdom
import { expect, test } from "vitest";
import { refusedHere } from "./refused-here";
import { shownRefusal } from "./shown-refusal.svelte";

test("a failure is said where the pointer was, unless the person stopped the work", () => {
  refusedHere(Object.assign(new Error("Stopped"), { name: "Cancelled" }));
  expect(shownRefusal.current).toBeUndefined();
  refusedHere("Too large");
  expect(shownRefusal.current).toEqual({ at: { x: 0, y: 0 }, text: "Too large" });
  const handled = (event: Event) => event.stopPropagation();
  // The move is stopped at the body, so the 40, 50 expected below can only come from a listener
  // that hears it on the way down, before the body does.
  document.body.addEventListener("pointermove", handled);
  document.body.dispatchEvent(
    new MouseEvent("pointermove", { bubbles: true, clientX: 40, clientY: 50 }),
  );
  // It differs from the last failure, so the check for repeats lets it through while a refusal
  // still stands.
  refusedHere(undefined);
  expect(shownRefusal.current).toEqual({ at: { x: 40, y: 50 }, text: "It did not go through" });
});
