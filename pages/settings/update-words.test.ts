/*
 * Checks the badge and the sentence for the same update states side by side.
 */
import { expect, test } from "vitest";
import { updateStanding, whatComes } from "./update-words";

test("how the update stands, and what comes of asking for it", () => {
  const idle = {
    ...{ version: "1.0.0", updatesItself: true, asksPassword: false, failed: "check" as const },
    ...{ ready: "", checking: false, checkedAt: 0, error: "" },
  };
  const asked = 1000;
  // Each change is laid over `idle` by itself, so none carries over to the next. The checks at 900
  // and 1100 lie on either side of `asked`: only the later one can answer the request.
  const told = [idle, { checking: true }, { checkedAt: 900 }, { checkedAt: 1100 }, { ready: "2" }]
    .map((change) => ({ ...idle, ...change }))
    .map((state) => [updateStanding(state).label, whatComes(state, asked).split(" ")[0]]);
  expect(told).toEqual([
    ["Not checked yet", "Getting"],
    ["Checking", "Getting"],
    ["Up to date", "Getting"],
    ["Up to date", "This"],
    ["Update ready", "Restarting"],
  ]);
  expect(whatComes({ ...idle, updatesItself: false }, asked)).toMatch("does not update itself");
});
