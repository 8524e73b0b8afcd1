/*
 * Checks the reach under, at and past three cards: 192 + 28 = 220.
 */
import { expect, test } from "vitest";
import { popOutsHeight } from "./pop-outs-height";

test("three popped-out notifications take room, and the count of the others", () => {
  expect([0, 1, 3, 5].map(popOutsHeight)).toEqual([0, 64, 192, 220]);
});
