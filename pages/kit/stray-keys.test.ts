// @vitest-environment jsdom
import { expect, test } from "vitest";
import { dropStrayKeys } from "./stray-keys";

test("a text whose field is gone is typed on into nothing, until the person does something else", () => {
  dropStrayKeys();
  const heard: string[] = [];
  // Only keys that get past the window's capture listener are heard here.
  document.body.onkeydown = ({ key }) => heard.push(key);
  const press = (...keys: string[]) => {
    for (const key of keys) {
      const at = document.activeElement;
      at?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    }
  };
  const type = (...keys: string[]) => {
    document.body.innerHTML = "<input>";
    document.querySelector("input")?.focus();
    press(...keys);
    document.body.innerHTML = "";
    // Keys typed in the field bubbled up to the body too, and are not what is tested.
    heard.length = 0;
  };
  type("G", "a");
  // Escape ends the dropping and is itself let through, so the `a` after it is heard as well.
  press("r", "d", "Backspace", "Enter", "Escape", "a");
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
