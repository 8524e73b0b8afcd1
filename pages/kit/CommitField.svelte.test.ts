// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { afterEach, expect, test } from "vitest";
import CommitField from "./CommitField.svelte";

let field: Record<string, unknown> | undefined;
afterEach(() => {
  if (field) unmount(field);
});

test("what was typed for one thing reaches that one, also when the page turns to another", () => {
  let thing = $state.raw({ id: "hinge", name: "Hinge" });
  // Makes a new object even for an empty change. The state is raw, so only a new object counts as
  // a change, as when a record is read again.
  const read = (change: Partial<typeof thing>) => {
    thing = { ...thing, ...change };
    flushSync();
  };
  const named: string[][] = [];
  field = mount(CommitField, {
    target: document.body,
    props: {
      get of() {
        return thing.id;
      },
      get value() {
        return thing.name;
      },
      // The id is read at the handover, so the pair tells which thing the text went to.
      oncommit: (text: string) => named.push([thing.id, text]),
    },
  });
  flushSync();
  const box = document.querySelector("input") as HTMLInputElement;
  const type = (text: string) => {
    box.value = text;
    box.dispatchEvent(new Event("input", { bubbles: true }));
    flushSync();
  };

  type("Hinge, l");
  // Its record is read anew meanwhile.
  read({});
  expect([named, box.value]).toEqual([[], "Hinge, l"]);
  type("Hinge, left");
  read({ id: "clip", name: "Clip" });
  expect(named).toEqual([["hinge", "Hinge, left"]]);
  expect(box.value).toBe("Clip");

  type("Clip, small");
  // Going away hands over what was typed, with no pause or Enter before it. Clearing the variable
  // afterwards keeps afterEach from unmounting the field twice.
  unmount(field);
  field = undefined;
  expect(named.slice(1)).toEqual([["clip", "Clip, small"]]);
});
