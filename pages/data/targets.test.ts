/*
 * Runs the target helpers against two printers, an online A1 and a P1S marked broken, covering
 * choices, wording, options and model matching.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { CatalogModelSchema, PrinterSchema, TargetSchema } from "../../protocol";
import { anyModels, printsOn, targetChoice, targetName, targetOf, targetOptions } from "./targets";

const printer = (init: MessageInitShape<typeof PrinterSchema>) => create(PrinterSchema, init);

test("targets", () => {
  const printers = [
    printer({ id: "a", name: "Anna", model: "A1", online: true }),
    printer({ id: "b", name: "Bert", model: "P1S", broken: {} }),
  ];
  const target = (init: MessageInitShape<typeof TargetSchema>) => create(TargetSchema, init);
  const choices = [["a", "b"], ["model:P1S"], ["any"]];
  expect(choices.map((choice) => targetChoice(targetOf(choice)))).toEqual(choices);
  // A model outranks printer ids in the same choice, so "x" is dropped.
  expect(targetOf(["x", "model:P1S"])).toEqual(target({ model: "P1S" }));
  expect(targetChoice(undefined)).toEqual(["any"]);
  // The unknown id "x" is named after the known one, though it comes first in the target.
  const words = [{ printerIds: ["x", "a"] }, { model: "A1" }, { any: true }, {}].map((init) =>
    targetName(target(init), printers),
  );
  expect(words).toEqual(["Anna, a printer", "any A1", "any printer", "no printer yet"]);
  expect(targetOptions(printers, target({ model: "A1" })).map(({ label }) => label)).toEqual([
    "Any printer",
    "Any A1",
    "Anna",
    "Bert",
  ]);
  // Bert is not online either, but the broken mark is tested first and hides "offline".
  expect(targetOptions(printers, undefined).at(-1)?.detail).toBe("P1S · marked broken");
  const models = ["P1S", "A1"].map((model) => create(CatalogModelSchema, { model }));
  // P1S drops out since its one printer is broken.
  expect(anyModels(printers, models).map(({ model }) => model)).toEqual(["A1"]);
  expect(printers.map((one) => printsOn(target({ model: "A1" }), one))).toEqual([true, false]);
});
