// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import { router } from "../../data/router.svelte";
import { shownRefusal } from "../../kit/floating/shown-refusal.svelte";
import TagEditor from "./TagEditor.svelte";

test("a tag that could not be taken off comes back, and why is said", async () => {
  const props = $state({
    tags: ["gift"],
    // It shows at once, and with the tag goes its button.
    async change(_: string[], remove: string[]) {
      props.tags = props.tags.filter((tag) => !remove.includes(tag));
      await Promise.resolve();
      props.tags = ["gift"];
      throw new Error("Nobody there");
    },
  });
  const editor = mount(TagEditor, { target: document.body, props });
  flushSync();
  document.querySelector<HTMLElement>('[aria-label="Take off “gift”"]')?.click();
  await vi.waitFor(() => expect(shownRefusal.current?.text).toBe("Nobody there"));

  // Also to who has left the page by then.
  document.querySelector<HTMLElement>('[aria-label="Take off “gift”"]')?.click();
  // Nothing is awaited between the click and the unmounting, so the change, which waits once
  // before it throws, can only fail after the editor has gone.
  router.go("/queue");
  unmount(editor);
  const told = "The tags could not be changed: Nobody there";
  await vi.waitFor(() => expect(shownRefusal.current?.text).toBe(told));
});
