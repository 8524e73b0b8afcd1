/*
 * Checks how findings are grouped by part and sorted by height while they keep their original
 * places.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { SliceReviewSchema } from "../../../protocol";
import { byPart } from "./review";

test("findings go by part, the lowest first, with their places in the review", () => {
  const review = create(SliceReviewSchema, {
    findings: [
      { objectId: "a", name: "arm.stl", minZMm: 12 },
      { objectId: "b", name: "lid.step", minZMm: 3 },
      { objectId: "a", name: "arm.stl", minZMm: 5 },
    ],
  });
  const parts = byPart(review).map(({ itemId, name, rows }) => [
    itemId,
    name,
    ...rows.map(({ index }) => index),
  ]);
  // Part "a" has heights 12 and 5 at places 0 and 2, so sorting gives 2, 0.
  expect(parts).toEqual([
    ["a", "arm", 2, 0],
    ["b", "lid", 1],
  ]);
  // Without a review the result is an empty list, not undefined.
  expect(byPart(undefined)).toEqual([]);
});
