/*
 * Checks that changes run strictly one after another, using delays that would reverse them if they
 * overlapped.
 */
import { expect, test } from "vitest";
import { inOrder } from "./in-order";

test("a slow change comes before the quick one that follows it, and a refused one stops none", async () => {
  const inTurn = inOrder();
  const came: string[] = [];
  const send = (name: string, ms: number) => async () => {
    await new Promise((done) => setTimeout(done, ms));
    came.push(name);
    if (name === "refused") throw new Error("No");
  };
  const refused = inTurn(send("refused", 20));
  // Sent together they would arrive after 20, 10 and 0 ms, so quick would be first.
  await Promise.all([
    expect(refused).rejects.toThrow("No"),
    inTurn(send("slow", 10)),
    inTurn(send("quick", 0)),
  ]);
  expect(came).toEqual(["refused", "slow", "quick"]);
});
