// @vitest-environment jsdom
import { flushSync } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { landing, moved, placed, room } from "./order";
import { Reorder } from "./reorder.svelte";

const ROW = 20;
/**
 * Raw state, so only assigning a new array is noticed, not changing the one it holds.
 */
let ids = $state.raw<string[]>([]);
let scroller: HTMLElement;
let reorder: Reorder;
let onmove = vi.fn<(id: string, before: string, order: string[]) => void>();
let unmount = () => {};

beforeEach(() => {
  // Animation frames are faked too, so scrolling can be stepped one frame at a time.
  vi.useFakeTimers();
  ids = ["a", "b", "c", "d"];
  onmove = vi.fn();
  scroller = document.createElement("div");
  document.body.replaceChildren(scroller);
  // jsdom lays nothing out, so the boxes are made up: a list 200 pixels high, with rows of 20 from
  // 60 down that shift as it scrolls.
  scroller.getBoundingClientRect = () => new DOMRect(0, 0, 100, 200);
  // Effects need an owner outside a component. The root gives back the function that ends them.
  unmount = $effect.root(() => {
    reorder = new Reorder({ ids: () => ids, scroller: () => scroller, onmove });
  });
  for (const [i, id] of ids.entries()) {
    const item = document.createElement("button");
    item.id = id;
    item.getBoundingClientRect = () => new DOMRect(0, 60 + i * ROW - scroller.scrollTop, 100, ROW);
    item.setPointerCapture = () => {};
    scroller.append(item);
    // The same button serves as the item that moves and as the handle it is grabbed by.
    reorder.item(id)(item);
    reorder.handle(id)(item);
  }
  flushSync();
});
afterEach(() => {
  unmount();
  vi.useRealTimers();
});

const at = (id: string) => document.getElementById(id) as HTMLElement;
const pointer = (id: string, type: string, clientY = 0, button = 0) =>
  at(id).dispatchEvent(new PointerEvent(type, { clientY, button, isPrimary: true }));
const press = (id: string, key: string, more = {}) =>
  at(id).dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, ...more }));

test("a dragged item lands in the slot nearest to it, and the others make way", () => {
  const places = [10, 30, 10].map((height, i, all) => ({
    top: all.slice(0, i).reduce((sum, one) => sum + one, 0),
    height,
  }));
  // Slots for the first: at 0, 30 and 40. Half way the upper one wins.
  expect([15, 16, 35, 36].map((dy) => landing(places, 0, dy))).toEqual([0, 1, 1, 2]);
  // Going from 1 to 2, only the item at 2 moves up. Going from 2 to 0, those at 0 and 1 move down.
  expect([0, 1, 2, 3].map((index) => room(index, 1, 2, 9))).toEqual([0, 0, -9, 0]);
  expect([0, 1, 2, 3].map((index) => room(index, 2, 0, 9))).toEqual([9, 9, 0, 0]);
});

test("an order parted by a marker", () => {
  const order = ["a", "b", "|", "c"];
  expect(placed(order, "a", "|")).toEqual({ after: false, before: "b" });
  // b stands right before the marker, so it is the last of its part and stands before nothing.
  expect(placed(order, "b", "|")).toEqual({ after: false, before: "" });
  // The order is then b, marker, a, c, which puts a first in the part behind the marker.
  expect(placed(moved(order, 0, 2), "a", "|")).toEqual({ after: true, before: "c" });
  expect(placed(order, "c", "|")).toEqual({ after: true, before: "" });
});

test("a drop reports the move", () => {
  // As the page has them: worked out again only when what they were made of changes.
  const [a, b, c] = ["a", "b", "c"].map((id) => {
    const style = $derived(reorder.style(id));
    return () => style;
  }) as [() => string, () => string, () => string];
  pointer("a", "pointerdown", 70);
  // Pressing alone does not shift the others yet.
  expect([b(), c()]).toEqual([undefined, undefined]);
  // 25 pixels down is nearer to the second slot, at 20, than to the third, at 40, so only b makes
  // way.
  pointer("a", "pointermove", 95);
  expect(a()).toContain("translateY(25px)");
  expect(b()).toContain("translateY(-20px)");
  expect(c()).toBeUndefined();
  pointer("a", "pointermove", 70);
  // Back at its start, b is held at zero instead of losing its style.
  expect(b()).toContain("translateY(0px)");
  pointer("a", "pointermove", 95);
  pointer("a", "pointerup");
  expect(onmove).toHaveBeenCalledExactlyOnceWith("a", "c", ["b", "a", "c", "d"]);
  expect(reorder.style("a")).toBeUndefined();

  pointer("a", "pointerdown", 70);
  pointer("a", "pointermove", 900);
  // Dragged 830 pixels, it stops at the last place, three rows down.
  expect(reorder.dy).toBe(3 * ROW);
  pointer("a", "pointerup");
  expect(onmove).toHaveBeenLastCalledWith("a", "", ["b", "c", "d", "a"]);

  // Escape is everybody's again.
  const heard = vi.fn();
  document.addEventListener("keydown", heard, { once: true });
  press("a", "Escape");
  expect(heard).toHaveBeenCalledOnce();
});

test("nothing is reported where nothing was moved", () => {
  // 40 pixels are two rows, so a plain drop here would be reported. Each case passes in what
  // happens before the pointer is let go.
  const drag = (end: () => void) => {
    pointer("a", "pointerdown", 70);
    pointer("a", "pointermove", 110);
    end();
    pointer("a", "pointerup");
    expect(reorder.dragging).toBeUndefined();
  };
  // 5 pixels from the start, its own slot is the nearest again.
  drag(() => pointer("a", "pointermove", 75));
  drag(() => pointer("a", "pointercancel"));
  drag(() => press("a", "Escape"));
  // A new array ends the drag even though it holds the same ids.
  drag(() => {
    ids = [...ids];
    flushSync();
  });
  // Button 2 is the secondary one, and it starts no drag.
  pointer("a", "pointerdown", 70, 2);
  expect(reorder.dragging).toBeUndefined();
  expect(onmove).not.toHaveBeenCalled();
});

test("near an edge the list scrolls under the item", () => {
  pointer("a", "pointerdown", 70);
  // 36 pixels above the lower edge the list scrolls slowly, 4 pixels a frame. Beyond the edge the
  // next frame adds 16.
  pointer("a", "pointermove", 200 - 36);
  vi.advanceTimersToNextFrame();
  expect(scroller.scrollTop).toBe(4);
  pointer("a", "pointermove", 230);
  vi.advanceTimersToNextFrame();
  expect(scroller.scrollTop).toBe(20);
  pointer("a", "pointermove", 70 + ROW);
  // The pointer is 20 pixels below where it began and the list has scrolled 20, so the item has
  // gone 40 through the content.
  expect(reorder.dy).toBe(ROW + 20);
  pointer("a", "pointerup");
  vi.advanceTimersToNextFrame();
  expect(scroller.scrollTop).toBe(20);
});

test("the arrow keys move an item one place and keep the focus", async () => {
  press("b", "ArrowUp");
  expect(onmove).toHaveBeenCalledExactlyOnceWith("b", "a", ["b", "a", "c", "d"]);
  // Lets pending promises and timers run before the focus is looked at.
  await vi.advanceTimersByTimeAsync(0);
  expect(document.activeElement).toBe(at("b"));
  // The mock leaves the ids as they are, so a is still first and d still last, with nowhere to go.
  // With Shift held, the arrow moves nothing either.
  press("a", "ArrowUp");
  press("d", "ArrowDown");
  press("b", "ArrowDown", { shiftKey: true });
  expect(onmove).toHaveBeenCalledOnce();
});
