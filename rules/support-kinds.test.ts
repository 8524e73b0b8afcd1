/*
 * Checks what supports a part ends up with, and from which angle on. Both are looked up from the
 * nearest source outwards: the part's own choice, then the bed's, and for the angle also the
 * process in the catalog and a fixed default.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedItemSchema, BedSchema, CatalogSchema, Supports } from "../protocol";
import { angleIn, kindOf, thresholdFor } from "./support-kinds";

const part = (more = {}) => create(BedItemSchema, more);
const bed = (settings = {}, process = "") => create(BedSchema, { settings, summary: { process } });

test("a part has the bed's supports unless it has its own, or only those painted", () => {
  const tree = bed({ supports: Supports.TREE });
  expect(kindOf(part(), tree)).toMatchObject({ automatic: true, style: "tree" });
  expect(kindOf(part({ supports: Supports.OFF }), tree).automatic).toBe(false);
  // Supports only where marked, but nothing is painted: the wish has no effect then, and the bed's
  // automatic tree supports stay.
  expect(kindOf(part({ supportsOnlyMarked: true }), tree).automatic).toBe(true);
  const painted = { supportsOnlyMarked: true, supportPaint: { belowMm: 5 } };
  expect(kindOf(part(painted), tree)).toMatchObject({ automatic: false, below: 5 });
});

test("an angle that cannot be one is passed over", () => {
  // The range is 1 to 90 with both ends included. "0" and "91" fall outside it, and an empty text
  // and "steep" become NaN, which fails both comparisons.
  const angles = ["45", "1", "90", "60.5", "0", "91", "", "steep"];
  expect(angles.map((angle) => angleIn({ support_threshold_angle: angle }))).toEqual([
    45,
    1,
    90,
    60.5,
    ...Array(4).fill(undefined),
  ]);
});

test("the support angle is the part's, else the bed's, else that of its process", () => {
  const catalog = create(CatalogSchema, {
    models: [
      { model: "A", processes: [{ name: "Fine @BBL A", supportThresholdAngle: 25 }] },
      { model: "B", processes: [{ name: "Fine @BBL B", supportThresholdAngle: 40 }] },
    ],
  });
  const own = (angle: string) => ({ overrides: { support_threshold_angle: angle } });
  const fine = { process: "Fine", model: "B" };
  expect(thresholdFor(catalog, bed({ ...fine, ...own("50") }), part(own("60")))).toBe(60);
  expect(thresholdFor(catalog, bed({ ...fine, ...own("50") }), part())).toBe(50);
  expect(thresholdFor(catalog, bed(fine), part())).toBe(40);
  // With no model chosen both processes are searched. The full name from the slice goes first;
  // "Fine" alone would stop at model A's 25.
  expect(thresholdFor(catalog, bed({ process: "Fine" }, "Fine @BBL B"))).toBe(40);
  expect(thresholdFor(catalog, bed({ process: "Other" }))).toBe(30);
});
