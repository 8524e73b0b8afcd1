// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import { BedSchema } from "../../../protocol";
import type { Problems } from "../../editor/engine-calls/check";
import { shownRefusal } from "../../kit/floating/shown-refusal.svelte";
import Footer from "./Footer.svelte";

// The titles are the same on both plates, but the ids of their parts differ, so a problem can be
// traced to one plate.
test("who comes back to the bed before its plates are checked hears why they were not queued", async () => {
  const [bed, other] = ["a", "b"].map((id) =>
    create(BedSchema, { id, title: "Hooks", items: [{ id: `part of ${id}`, placement: {} }] }),
  );
  let found = (_: Problems) => {};
  const footer = mount(Footer, {
    target: document.body,
    props: {
      bed,
      group: [bed, other],
      open: "a",
      problems: new Map(),
      // The check stays open until `found` is called, which lets its answer come after the footer
      // is gone.
      oncheck: () => new Promise<Problems>((done) => (found = done)),
      onqueue: () => Promise.resolve(),
    } as never,
  });
  flushSync();
  const buttons = [...document.querySelectorAll("button")];
  buttons.find(({ textContent }) => textContent?.trim() === "Queue all 2")?.click();
  // Another footer is there when the person is back.
  await unmount(footer);
  // The part lies on the plate that is not open, and `problems` was empty, so only this answer
  // tells of it.
  found(new Map([["part of b", { reason: "is too tall", needs: "place" }]]));
  // The answer passes through several promises before the refusal is shown, hence the polling.
  await vi.waitFor(() =>
    expect(shownRefusal.current?.text).toContain("Hooks could not be queued: Some parts"),
  );
});
