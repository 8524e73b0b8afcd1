// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync, mount, unmount } from "svelte";
import { expect, test } from "vitest";
import { JobCheckSchema } from "../../protocol";
import Looks from "./Looks.svelte";

test("the Tab key stops once at all looks, and the arrows go through them", () => {
  const checks = ["a", "b", "c"].map((id) => create(JobCheckSchema, { id, reason: id }));
  const widget = mount(Looks, { target: document.body, props: { checks } });
  // The reasons on the buttons that Tab can reach, which must be just one at a time.
  const stops = () =>
    [...document.querySelectorAll('button[tabindex="0"] .reason')].map((one) => one.textContent);
  expect(stops()).toEqual(["a"]);
  document.querySelector("button")?.focus();
  // The focused element is looked up anew for each key, since the first arrow moves the focus from
  // a to b and the second from b to c.
  for (const key of ["ArrowDown", "ArrowDown"])
    document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  flushSync();
  expect(stops()).toEqual(["c"]);
  expect(document.activeElement?.textContent).toContain("c");
  unmount(widget);
});
