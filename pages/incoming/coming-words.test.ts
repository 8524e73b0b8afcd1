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
  expect(said()).toEqual(["2 of 5 brought in, 1 failed", 60]);
  batch.cancel();
  expect(said()).toEqual(["Stopping…", undefined]);
  const file = new Bringing("a.stl", { place: 10, of: 37 });
  expect([comingWords(file, "the plate"), comingShare(file)?.toFixed()]).toEqual([
    "File 10 of 37",
    "24",
  ]);
});
