// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import ToastHost from "./ToastHost.svelte";
import { toast, toasts } from "./toasts.svelte";

let host: object;
const said = () => toasts.list.map((one) => one.text);

beforeEach(() => {
  // Comes before the mount, so that the timers of the toasts run on the fake clock. The list
  // belongs to the module and is emptied of what an earlier test left.
  vi.useFakeTimers();
  toasts.list = [];
  host = mount(ToastHost, { target: document.body });
});
afterEach(() => unmount(host));

test("the last three stand, each for its own time", () => {
  toast({ text: "1" });
  toast({ text: "2", ms: 10_000 });
  toast({ text: "3" });
  toast({ text: "4" });
  // A toast's time starts when its element is there, so it is rendered before the clock moves.
  flushSync();
  expect(said()).toEqual(["2", "3", "4"]);
  vi.advanceTimersByTime(4000);
  expect(said()).toEqual(["2"]);
  // 4000 and 6000 make up the 10 000 ms of the second toast.
  vi.advanceTimersByTime(6000);
  expect(said()).toEqual([]);
});

test("resting on a toast stops its time", () => {
  toast({ text: "Copied" });
  flushSync();
  const element = document.querySelector(".toast") as Element;
  vi.advanceTimersByTime(1000);
  element.dispatchEvent(new Event("pointerenter"));
  vi.advanceTimersByTime(5000);
  element.dispatchEvent(new Event("pointerleave"));
  // 1000 of the 4000 ms were used before the rest and the 5000 in it do not count, so 3000 are
  // left.
  vi.advanceTimersByTime(2999);
  expect(said()).toEqual(["Copied"]);
  vi.advanceTimersByTime(1);
  expect(said()).toEqual([]);
});

test("a press closes a toast first and then leads on", () => {
  const left: number[] = [];
  // Notes how many toasts stand when it is called: 0 means that its own had already closed.
  toast({ text: "Queued", onclick: () => left.push(toasts.list.length) });
  flushSync();
  document.querySelector<HTMLElement>(".toast button")?.click();
  expect(left).toEqual([0]);
});
