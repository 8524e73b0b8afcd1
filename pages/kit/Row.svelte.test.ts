// @vitest-environment jsdom
import { createRawSnippet, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import Row from "./Row.svelte";

test("is pressed by itself, not by what stands in it or opens from it", () => {
  const trail = createRawSnippet(() => ({
    render: () => '<span><i></i><button></button><span role="menu"><hr></span></span>',
  }));
  const onclick = vi.fn();
  const widget = mount(Row, { target: document.body, props: { title: "Bed", trail, onclick } });
  const pressed = (part: string) => {
    onclick.mockClear();
    const at = document.querySelector(part);
    at?.dispatchEvent(new MouseEvent("click", { bubbles: true }));
    at?.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
    return onclick.mock.calls.length;
  };
  // The row itself by the click and by the key, a picture in it by the click alone.
  expect([".row", "i", "button", "hr"].map(pressed)).toEqual([2, 1, 0, 0]);
  unmount(widget);
});
