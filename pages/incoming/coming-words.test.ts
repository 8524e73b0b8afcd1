/*
 * Moves batches through their stages by hand, without a call to the server, and checks the words
 * and the percentage that come out of each stage.
 */
import { expect, test } from "vitest";
import { Bringing } from "./bringing.svelte";
import { comingShare, comingWords } from "./coming-words";

test("how far a batch of parts is", () => {
  const batch = new Bringing("5 parts");
  const said = () => [comingWords(batch, "the plate"), comingShare(batch)];
  expect(said()).toEqual(["Getting them ready", undefined]);
  expect(comingWords(batch, "the plate", true)).toBe("Waiting until quarn can be reached");
  const stages = ["in", "in", "failed", "bringing", "waiting"] as const;
  batch.parts = stages.map((stage) => ({ name: stage, copies: 1, stage, why: "" }));
  batch.doing = "bringing";
  // A failed part counts as dealt with: (2 in + 1 failed) of 5 parts makes 60.
  expect(said()).toEqual(["2 of 5 brought in, 1 failed", 60]);
  batch.cancel();
  expect(said()).toEqual(["Stopping…", undefined]);
  const file = new Bringing("a.stl", { done: 2, failed: 1, of: 5, shapesOnly: [] });
  file.parts = [{ name: "a.stl", copies: 1, stage: "bringing", why: "" }];
  for (const [doing, words] of [
    ["bringing", "2 of 5 brought in, 1 failed"],
    ["laying", "Laying them on their best faces"],
  ] as const) {
    file.doing = doing;
    // The counts come from the lot, 2 + 1 of 5 files. Only a batch that is alone in its lot loses
    // its share while laying.
    expect([comingWords(file, "the plate"), comingShare(file)]).toEqual([words, 60]);
  }
});
