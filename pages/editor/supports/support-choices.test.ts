/*
 * Checks which kind of painted support is named when several are set, and that blocked triangles
 * are told beside it.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { SupportPaintSchema } from "../../../protocol";
import { paintWords } from "./support-choices";

test("painted supports", () => {
  const words = (init: MessageInitShape<typeof SupportPaintSchema>) =>
    paintWords(create(SupportPaintSchema, init));
  // The height wins over the painted triangle, which goes unmentioned.
  expect(words({ belowMm: 2.5, triangles: [1], blocked: [1, 2] })).toBe(
    "below 2.5 mm, kept off 2 triangles",
  );
  // Triangles win over faces.
  expect(words({ triangles: [1], faces: [4] })).toBe("by hand on 1 triangle");
  expect([words({ faces: [4] }), words({ faces: [2, 5] }), words({})]).toEqual([
    "under face 4",
    "under faces 2, 5",
    "",
  ]);
});
