// @vitest-environment jsdom
import { flushSync, tick } from "svelte";
import { expect, test } from "vitest";
import { Command } from "./command.svelte";
import { dismiss, shownRefusal } from "./floating/shown-refusal.svelte";
import { knowShop, shop } from "./shop";

test("a refusal that nobody shows is said where the person is, and no other", async () => {
  const marking = new Command("The plate could not be marked");
  const seen: string[] = [];
  // An effect needs an owner outside a component. The root is that owner, and calling close ends
  // the effect, as if the sheet had gone.
  const close = $effect.root(() => {
    // As a sheet does that shows something else until the answer is there.
    const problem = $derived(marking.busy ? "…" : marking.refusal);
    $effect(() => void seen.push(problem));
  });
  const refused = async (error: Error, meanwhile = () => {}) => {
    dismiss();
    // The rejection comes a few microtasks later, which leaves time to draw the busy state and to
    // close the reader before it.
    const taken = marking.run(() => Promise.resolve().then(() => Promise.reject(error)));
    flushSync();
    meanwhile();
    expect(await taken).toBe(false);
    // The command itself waits a tick before it looks whether its refusal is shown, so the test
    // has to wait past that.
    await tick();
    await tick();
    return shownRefusal.current?.text;
  };
  expect(await refused(new Error("It is away"))).toBeUndefined();
  expect(seen.at(-1)).toBe("It is away");
  expect(await refused(new Error("It is away"), close)).toBe(
    "The plate could not be marked: It is away",
  );
  // Still kept after being said elsewhere. A read outside an effect gets the words but does not
  // count as showing them.
  expect(marking.refusal).toBe("It is away");
  const stopped = Object.assign(new Error("Stopped"), { name: "Cancelled" });
  // Nobody shows this one either, but what the person stopped has no words to say.
  expect(await refused(stopped)).toBeUndefined();
});

test("that quarn cannot be reached is said until it is heard again, another reason stays", async () => {
  let heardAt = $state(0);
  knowShop({
    ...shop(),
    get heardAt() {
      return heardAt;
    },
  });
  const away = "The quarn server cannot be reached from this computer (timed out)";
  // The same sentence about another server: hearing quarn must not take it away.
  const others = ["It prints", away.replace("quarn", "account")];
  const marking = [away, ...others].map((why) => {
    const command = new Command("The plate could not be marked");
    void command.run(() => Promise.reject(new Error(why)));
    return command;
  });
  const said = () => marking.map(({ refusal }) => refusal);
  await tick();
  expect(said()).toEqual([away, ...others]);
  // Later than the refusal by about 6 s. The getter then gives an empty text for the first command
  // alone.
  heardAt = Date.now() + 6000;
  expect(said()).toEqual(["", ...others]);
});
