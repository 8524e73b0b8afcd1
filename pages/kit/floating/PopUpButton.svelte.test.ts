// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import PopUpButton from "./PopUpButton.svelte";

test("a refused choice gives way to the owner's value, and numbers stay numbers", async () => {
  // Rejects on every call, so the owner's value is never replaced and stays 1.
  const onchange = vi.fn(async (_: number) => {
    throw new Error("No");
  });
  const page = document.createElement("div");
  const options = [
    { value: 1, label: "One" },
    { value: 2, label: "Two" },
  ];
  // Kept as state so that the assignment to `options` further down reaches the mounted component.
  const props = $state({ options, value: 1, onchange });
  const button = mount(PopUpButton<number>, { target: page, props });
  flushSync();
  const menu = page.querySelector("select") as HTMLSelectElement;
  // A select holds strings: "2" goes in here, yet the handler must be given the number 2.
  menu.value = "2";
  menu.dispatchEvent(new Event("change", { bubbles: true }));
  flushSync();
  expect(onchange).toHaveBeenCalledWith(2);
  // Something else is heard while it is asked for.
  props.options = [...options];
  flushSync();
  expect(menu.value).toBe("2");
  // The rejection is handled some turns later, so the way back to 1 is waited for.
  await vi.waitFor(() => expect(menu.value).toBe("1"));
  unmount(button);
});
