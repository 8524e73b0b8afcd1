import { expect, test } from "vitest";
import { codeDigits, countdown } from "./invite.svelte";

test("a code is read in two groups, and counts down to its last second", () => {
  expect(["012345", "12345", "1234567"].map(codeDigits)).toEqual(["012 345", "12345", "1234567"]);
  expect([600_000, 61_000, 59_001, 1, 0, -5000].map(countdown)).toEqual([
    "10:00",
    "1:01",
    "1:00",
    "0:01",
    "0:00",
    "0:00",
  ]);
});
