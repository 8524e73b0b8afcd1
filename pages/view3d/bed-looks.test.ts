/*
 * Checks which printer model's bed is chosen for a loose part and for a plate, against a small
 * catalogue where "bare" has no bed to draw.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { CatalogModelSchema } from "../../protocol";
import { forFile, previewedAs } from "./bed-looks";

const model = (name: string, side: number, bed = name) =>
  create(CatalogModelSchema, { model: name, bedX: side, bedY: side, bedModelSha256: bed });
// A bed of 0 is one of 256.
const models = [model("bare", 400, ""), model("mini", 180), model("usual", 0), model("large", 350)];

test("a part stands on the first bed that holds it", () => {
  // A side of exactly 180 still fits "mini". At 351 just "bare" would be large enough, and it is
  // passed over.
  const on = (x: number, y: number) => forFile(models, x, y)?.model;
  expect([on(180, 10), on(180.1, 10), on(10, 300), on(10, 351)]).toEqual([
    "mini",
    "usual",
    "large",
    undefined,
  ]);
});

test("a plate is drawn as the model of its size that has a bed", () => {
  const as = (width: number, ...names: string[]) =>
    previewedAs({ width, depth: width, models: names }, models)?.model;
  expect(as(256, "mini", "usual")).toBe("usual");
  // Size goes before looks: "bare" alone is 400 wide, so it wins without a bed.
  expect(as(400, "mini", "bare")).toBe("bare");
  expect(as(100, "bare", "large")).toBe("large");
  expect(as(100, "unheard")).toBeUndefined();
});
