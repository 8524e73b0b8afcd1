/*
 * Drives `Joining` against a stubbed `window.quarn`, with no page around it. One test follows the
 * picked and the typed address through searches, the other the rules for when a join may begin and
 * how its failure is told.
 */
import { expect, test, vi } from "vitest";
import { Joining } from "./joining.svelte";

const bridge = (parts: Partial<Window["quarn"]>) => vi.stubGlobal("window", { quarn: parts });
const quarn = (address: string) => ({ address, id: address, name: address, version: "" });

test("a quarn is picked or typed, and both are kept while the person changes between them", async () => {
  let answers = [quarn("http://a:7850"), quarn("http://b:7850")];
  bridge({ findQuarns: async () => answers });
  const joining = new Joining();
  await joining.search();
  joining.choose("http://b:7850");
  joining.typing(true);
  expect(joining.target).toBe("");
  joining.typed = "10.0.0.7";
  expect(joining.target).toBe("http://10.0.0.7:7850");
  joining.typing(false);
  expect(joining.target).toBe("http://b:7850");

  // "b" no longer answers, so a new search clears the choice; the typed address does not depend on
  // what was found.
  answers = [quarn("http://a:7850")];
  await joining.search();
  expect([joining.target, joining.typed]).toEqual(["", "10.0.0.7"]);
});

test("joins only with an address and six digits, once at a time, and tells why it could not", async () => {
  // Holds the resolver of the pending `joinQuarn`, so the test decides when the other side
  // answers.
  let answer = (_: string) => {};
  const joinQuarn = vi.fn(
    (_address: string, _code: string) => new Promise<string>((done) => (answer = done)),
  );
  bridge({ joinQuarn, followQuarn: async () => false });
  const joining = new Joining();
  joining.choose("http://a:7850");
  joining.code = "12345";
  // Five digits make no code, so `ready` is false and this returns before the bridge is asked.
  await joining.join();
  expect(joinQuarn).not.toHaveBeenCalled();

  joining.code = "012 345";
  const first = joining.join();
  // Returns at once, since `ready` is false while the first join is busy.
  await joining.join();
  // Whether it is the quarn in use is asked first; meanwhile another one is picked.
  joining.choose("http://b:7850");
  await vi.waitFor(() => expect(joinQuarn).toHaveBeenCalled());
  // One call, with the address and code as they were when it began; the space in the code is gone.
  expect(joinQuarn.mock.calls).toEqual([["http://a:7850", "012345"]]);
  answer("That is not the code.");
  await first;
  expect([joining.asking.refusal, joining.asking.busy, joining.code]).toEqual([
    "That is not the code.",
    false,
    "012 345",
  ]);

  joinQuarn.mockRejectedValueOnce(new Error("The settings could not be written"));
  await joining.join();
  expect([joining.asking.refusal, joining.asking.busy]).toEqual([
    "The settings could not be written",
    false,
  ]);
});
