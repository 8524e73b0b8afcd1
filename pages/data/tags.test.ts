/*
 * Checks that tags are cleaned, compared, coloured, counted and filtered without regard to case.
 */
import { expect, test } from "vitest";
import { carries, retagged, tagProblem, tally, tintOf } from "./tags";

test("tags are the same in any case", () => {
  // "a" duplicates "A", the blank is skipped, and "b c" is added, then removed by "B c".
  expect(retagged(["A"], ["a", " b  c ", ""], ["B c"])).toEqual(["A"]);
  expect([tintOf("Lamp"), tintOf("straße")]).toEqual([tintOf("LAMP"), "chart-2"]);
  // Forty emoji pass because length counts code points, not UTF-16 units.
  expect([tagProblem(` ${"😀".repeat(40)} `), tagProblem("x".repeat(41))]).toEqual([
    "",
    "A tag is at most 40 characters",
  ]);
  const things = [
    { tags: ["Red", "v10"], addedBy: "Ann" },
    { tags: ["red", "v2"], addedBy: "" },
  ];
  expect(tally(things)).toEqual({
    tags: [
      { label: "Red", count: 2 },
      { label: "v2", count: 1 },
      { label: "v10", count: 1 },
    ],
    by: [{ label: "Ann", count: 1 }],
  });
  expect(things.map((thing) => carries(thing, { tags: ["RED"], by: "ann" }))).toEqual([
    true,
    false,
  ]);
});
