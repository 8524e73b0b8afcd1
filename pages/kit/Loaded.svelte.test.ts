// @vitest-environment jsdom
import { mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import Loaded from "./Loaded.svelte";
import { OnDemand } from "./on-demand.svelte";
import Tag from "./Tag.svelte";

test("what could not be loaded is loaded on a second try, and is there at once from then on", async () => {
  const code = vi.fn(async () => ({ default: Tag }));
  // Only the first call fails. Later ones fall back to the function given to vi.fn, which yields
  // the component.
  code.mockRejectedValueOnce(new Error("The file is gone"));
  const what = new OnDemand(code);
  const props = { what: what as unknown as OnDemand<object>, label: "Spare" };
  const late = mount(Loaded, { target: document.body, props });
  await vi.waitFor(() => expect(document.body.textContent).toContain("could not be opened"));
  const again = [...document.querySelectorAll("button")].at(-1);
  expect(again?.textContent.trim()).toBe("Try again");
  again?.click();
  await vi.waitFor(() => expect(document.querySelector(".tag")?.textContent).toBe("Spare"));
  unmount(late);

  const warm = mount(Loaded, { target: document.body, props });
  // Nothing is awaited after this mount, so the component has to be drawn in the same turn, from
  // what the first mount loaded.
  expect(document.querySelector(".tag")?.textContent).toBe("Spare");
  // The failed call and the second try; the warm mount adds none.
  expect(code).toHaveBeenCalledTimes(2);
  unmount(warm);
});
