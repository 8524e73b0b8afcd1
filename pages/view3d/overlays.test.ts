// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { Overlays } from "./overlays";

// The `Overlays` constructor makes a `ResizeObserver`, which jsdom lacks. Nothing changes size
// here, so the stub can do nothing.
vi.stubGlobal(
  "ResizeObserver",
  class {
    observe() {}
    disconnect() {}
  },
);

test("a view that is out of sight counts as covered as it was, so that nothing moves meanwhile", () => {
  document.body.innerHTML = "<div data-view><div></div><p data-over></p></div>";
  let isShown = true;
  const at = (element: Element | null, shown: DOMRect) => {
    const box = () => (isShown ? shown : new DOMRect());
    return Object.assign(element as HTMLElement, {
      getBoundingClientRect: box,
      // jsdom lays nothing out, so the boxes are given by hand. An empty list for the host is what
      // makes `measure()` return its last result instead of measuring a box of zero size.
      getClientRects: () => (isShown ? [shown] : []),
    });
  };
  const host = at(document.querySelector("div > div"), new DOMRect(0, 0, 800, 600));
  at(document.querySelector("p"), new DOMRect(0, 0, 40, 600));
  const overlays = new Overlays(host, () => {});
  const clear = overlays.measure();
  expect(clear.left).toBeGreaterThan(40);
  isShown = false;
  expect(overlays.measure()).toEqual(clear);
  overlays.dispose();
});
