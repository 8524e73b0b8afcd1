// @vitest-environment jsdom
import { flushSync, tick } from "svelte";
import { expect, test } from "vitest";
import { Command } from "./command.svelte";
import { dismiss, shownRefusal } from "./floating/shown-refusal.svelte";

test("a refusal that nobody shows is said where the person is, and no other", async () => {
  const marking = new Command("The plate could not be marked");
  const seen: string[] = [];
  const close = $effect.root(() => {
    // As a sheet does that shows something else until the answer is there.
    const problem = $derived(marking.busy ? "…" : marking.refusal);
    $effect(() => void seen.push(problem));
  });
  const refused = async (error: Error, meanwhile = () => {}) => {
    dismiss();
    const taken = marking.run(() => Promise.resolve().then(() => Promise.reject(error)));
    flushSync();
    meanwhile();
    expect(await taken).toBe(false);
    await tick();
    await tick();
    return shownRefusal.current?.text;
  };
  expect(await refused(new Error("It is away"))).toBeUndefined();
  expect(seen.at(-1)).toBe("It is away");
  expect(await refused(new Error("It is away"), close)).toBe(
    "The plate could not be marked: It is away",
  );
  expect(marking.refusal).toBe("It is away");
  const stopped = Object.assign(new Error("Stopped"), { name: "Cancelled" });
  expect(await refused(stopped)).toBeUndefined();
});
