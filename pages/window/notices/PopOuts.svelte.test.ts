// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync, mount, unmount } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ListNotificationsResponseSchema, NotificationSchema } from "../../../protocol";
import { notifications } from "./notifications.svelte";
import PopOuts from "./PopOuts.svelte";

let stack: object;

beforeEach(() => {
  // Timers are faked before the mount, so that those the component sets can be moved by hand.
  vi.useFakeTimers();
  stack = mount(PopOuts, { target: document.body });
});
afterEach(() => {
  unmount(stack);
  vi.useRealTimers();
});

function pop(...ids: string[]) {
  const open = ids.map((id) => create(NotificationSchema, { id, title: id, state: "open" }));
  // The list is filled along with the ids, as `popping` leaves out an id that has no open notice.
  notifications.slot.said = create(ListNotificationsResponseSchema, { notifications: open });
  notifications.popped = ids;
  flushSync();
}
function after(ms: number) {
  vi.advanceTimersByTime(ms);
  flushSync();
  return notifications.popped;
}
const region = () => document.querySelector("section");
function pointer(name: "pointerenter" | "pointerleave") {
  region()?.dispatchEvent(new Event(name));
  flushSync();
}

test("all leave after their time, the counted ones too, and start again when the pointer leaves", () => {
  pop("a", "b", "c", "d", "e");
  expect(region()?.textContent).toContain("2 more under the bell");
  expect(after(5900)).toHaveLength(5);
  pointer("pointerenter");
  expect(after(20_000)).toHaveLength(5);
  pointer("pointerleave");
  // Setting the clock back an hour must not lengthen the wait: 6,000 ms count from the pointer's
  // leaving, whatever the time of day.
  vi.setSystemTime(Date.now() - 3_600_000);
  expect(after(5900)).toHaveLength(5);
  expect(after(100)).toEqual([]);
});

test("the next one leaves by itself after the last was dismissed under the pointer", () => {
  pop("f");
  pointer("pointerenter");
  document.querySelector<HTMLElement>("[aria-label=Dismiss]")?.click();
  flushSync();
  expect(region()).toBeNull();
  // The region went away under the pointer and no pointerleave was sent. A hold left over from "f"
  // would keep "g" from leaving.
  pop("g");
  expect(after(6000)).toEqual([]);
});

test("opening the bell takes them away", () => {
  pop("h", "i");
  document.querySelector<HTMLElement>("section button")?.click();
  flushSync();
  expect([notifications.shown, notifications.popped, region()]).toEqual([true, [], null]);
  // The tests share one store, so an open bell would carry over.
  notifications.shown = false;
});
