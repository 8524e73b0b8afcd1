/*
 * Checks that calls given to one `turns()` run one after another in the order given, though the
 * later ones take less time: 20, 10, then 0 ms. A rejection reaches its own caller, and the next
 * call still runs.
 */
import { expect, test } from "vitest";
import { turns } from "./turns";

test("a slow change comes before the quick one that follows it, and a refused one stops none", async () => {
  const inTurn = turns();
  const came: string[] = [];
  const send = (name: string, ms: number) => async () => {
    await new Promise((done) => setTimeout(done, ms));
    came.push(name);
    if (name === "refused") throw new Error("No");
  };
  const refused = inTurn(send("refused", 20));
  await Promise.all([
    expect(refused).rejects.toThrow("No"),
    inTurn(send("slow", 10)),
    inTurn(send("quick", 0)),
  ]);
  expect(came).toEqual(["refused", "slow", "quick"]);
});
