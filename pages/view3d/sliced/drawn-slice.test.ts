/*
 * Checks what a slice is drawn with when its record, the catalogue or the caller leaves something
 * out, and how layers are counted from rounded heights. A small catalogue with one full and one
 * bare printer serves the first test; the second calls the counting alone.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { CatalogSchema, SliceSummarySchema } from "../../../protocol";
import { drawnSlice, layersIn } from "./drawn-slice";

const catalog = create(CatalogSchema, {
  models: [
    {
      model: "mini",
      bedX: 180,
      bedY: 180,
      bedModelSha256: "bed",
      processes: [{ name: "fine", layerHeight: 0.12 }],
    },
    { model: "usual" },
  ],
});

test("a slice is drawn on its printer's bed, else on the one told, else in the room there is", () => {
  const slice = (model: string, process = "") => create(SliceSummarySchema, { model, process });
  expect(drawnSlice(slice("mini", "fine"), catalog, "usual")).toMatchObject({
    width: 180,
    look: { model: "bed", texture: "" },
    layerHeight: 0.12,
  });
  // No process is named, so no preset matches and the layer height falls to 0.2.
  expect(drawnSlice(slice(""), catalog, "mini")).toMatchObject({ depth: 180, layerHeight: 0.2 });
  const room = { width: 300, depth: 0 };
  for (const model of ["usual", "new"])
    expect(drawnSlice(slice(model), catalog, "", room)).toMatchObject({
      width: 300,
      depth: 256,
      look: undefined,
    });
});

test("layers are counted from heights as a mesh keeps them", () => {
  const heights = Array.from({ length: 1500 }, (_, i) => Math.fround(0.2 * (i + 1)));
  expect(heights.map((height) => layersIn(height, 0.2))).toEqual(heights.map((_, i) => i + 1));
  // 10.01 / 0.2 is 50.05, past the 0.001 allowed for rounding, so a 51st layer counts.
  expect([layersIn(10.01, 0.2), layersIn(0.01, 0.2), layersIn(0, 0.2)]).toEqual([51, 1, 0]);
});
