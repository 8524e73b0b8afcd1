/*
 * Runs the options of a plate against one small catalogue and three printers: presets, printers,
 * colours, brim, values shared by several things, and the note of a bed. The catalogue and the
 * printers are shared by the tests and overlap on purpose, so that merging, matching and leaving
 * out all show in the results. Plates, targets and choices are made within each test.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  BedSchema,
  CatalogSchema,
  PrinterSchema,
  SliceSettingsSchema,
  TargetSchema,
} from "../../../protocol";
import { type ColorOption, lineOf } from "../../editor/edits/line-colors";
import { withChoice } from "../../editor/edits/settings-choice";
import { agreed, MIXED } from "./agreed";
import { bedColors, found, keyOf, swatches } from "./bed-colors";
import { noteParts } from "./bed-note";
import { brimChoice, brimChoices, brimInfo } from "./brim-choice";
import { modelsFor, presetsFor, printersFor } from "./presets";

const filament = (name: string, filamentId: string, material: string) => ({
  name,
  filamentId,
  material,
});
const color = (name: string, code: string, filament: string, filamentId: string, hex: string) => ({
  ...{ name, code, filament, filamentId },
  colors: [hex],
});
/**
 * The names differ between models only in their ending, so without it the lists of both models
 * become the same.
 */
const filaments = (model: string) => [
  filament(`Bambu PLA Basic @BBL ${model}`, "BASIC", "PLA"),
  filament(`Bambu PLA Matte @BBL ${model}`, "MATTE", "PLA"),
  filament(`Bambu PETG HF @BBL ${model}`, "HF", "PETG"),
];
/**
 * A process without nozzles fits each one. The 0.30 mm one is for 0.6 mm alone, and "Textured" is
 * a plate type of both models.
 */
const catalog = create(CatalogSchema, {
  models: [
    {
      model: "A1",
      processes: [{ name: "0.20mm Standard @BBL A1" }, { name: "0.30mm Coarse", nozzles: [0.6] }],
      filaments: filaments("A1"),
      plateTypes: ["Smooth", "Textured"],
    },
    {
      model: "X1C",
      processes: [{ name: "0.20mm Standard @BBL X1C", nozzles: [0.4] }, { name: "0.10mm Slow" }],
      filaments: filaments("X1C"),
      plateTypes: ["Textured", "Cool"],
    },
  ],
  colors: [
    color("Red", "10200", "PLA Basic", "BASIC", "#c12e1f"),
    color("Dark Blue", "10600", "PLA Basic", "BASIC", "#0a2989"),
    color("Terracotta", "11200", "PLA Matte", "MATTE", "#b15533"),
    color("Red", "33200", "PETG HF", "HF", "#c12e1f"),
  ],
});
/**
 * Each tray has the same filament and colour name, whatever its id and code say. The swatches
 * below still show the trays with code 10200 as PLA Basic Red.
 */
const tray = (material: string, filamentId: string, colorCode: string, hex: string) => ({
  ...{
    material,
    filamentId,
    colorCode,
    color: hex,
    filament: "PLA Matte",
    colorName: "Terracotta",
  },
});
/**
 * The id equals the name, so a target can list printers by name. The model is A1 unless `more`
 * gives another.
 */
const printer = (name: string, more: MessageInitShape<typeof PrinterSchema>) =>
  create(PrinterSchema, { id: name, name, model: "A1", ...more } as never);
/**
 * Birch differs in model, writes one material in lower case and has black as the hex of a red
 * reel. Cedar's empty `broken` message still counts as broken, since an object is truthy.
 */
const printers = [
  printer("Alder", { trays: [tray("PLA", "BASIC", "10200", "#C12E1F")] }),
  printer("Birch", {
    model: "X1C",
    trays: [tray("pla", "BASIC", "10200", "#000000"), tray("PLA", "MATTE", "11200", "#b15533")],
  }),
  printer("Cedar", { broken: {} }),
];
const anyPrinter = create(TargetSchema, { any: true });

test("a plate that is tied to no model has each preset once, by its bare name, if it fits the nozzle", () => {
  // The same plate goes through both steps: its model narrows the models, then its nozzle narrows
  // their presets.
  const presets = (settings: { model?: string; nozzle?: number }) => {
    const plate = create(SliceSettingsSchema, settings);
    return presetsFor(modelsFor(catalog, printers, anyPrinter, plate), plate);
  };
  // Without a nozzle 0.4 mm applies, which drops the 0.30 mm process. The Standard presets of both
  // models share a bare name and become one entry.
  const { processes, plateTypes, presetOf } = presets({});
  expect(processes.map(({ value, standard }) => [value, standard])).toEqual([
    ["0.20mm Standard", true],
    ["0.10mm Slow", false],
  ]);
  // In the order first met: A1 gives two types, and X1C adds only "Cool".
  expect(plateTypes).toEqual(["Smooth", "Textured", "Cool"]);
  expect([presetOf("MATTE"), presetOf("?")]).toEqual(["Bambu PLA Matte", undefined]);

  // With a model set, the value keeps the full preset name while the label is still the bare one.
  // Both processes fit 0.6 mm: one lists it, the other lists no nozzles.
  const tied = presets({ model: "A1", nozzle: 0.6 });
  expect(tied.processes).toEqual([
    { value: "0.20mm Standard @BBL A1", label: "0.20mm Standard", standard: true },
    { value: "0.30mm Coarse", label: "0.30mm Coarse", standard: false },
  ]);
  expect(tied.presetOf("HF")).toBe("Bambu PETG HF @BBL A1");
});

test("only a plate for any printer leaves out those that are broken", () => {
  const names = (target: MessageInitShape<typeof TargetSchema>) =>
    printersFor(create(TargetSchema, target), printers).map(({ name }) => name);
  expect(names({ any: true })).toEqual(["Alder", "Birch"]);
  // A target that names printers or a model keeps the broken ones, so Cedar stays here and below;
  // Birch is missing below because it is an X1C.
  expect(names({ printerIds: ["Cedar"] })).toEqual(["Cedar"]);
  expect(names({ model: "A1" })).toEqual(["Alder", "Cedar"]);
});

test("colours at hand are those that printers hold and the one chosen, wherever it is from", () => {
  const line = lineOf(catalog, "Bambu PLA Basic");
  const colors = (color: string, colorCode: string) =>
    bedColors(catalog, line, printers, { color, colorCode });
  // No tray holds this colour, yet it must be among the swatches because it is the chosen one.
  const blue = colors("#0A2989", "10600");
  expect(swatches(blue, "PLA Basic").map(({ title }) => title)).toEqual([
    "Print from whichever tray holds PLA Basic",
    "PLA Basic Red, #C12E1F: Alder, Birch",
    "PLA Basic Dark Blue, #0A2989: not loaded in any printer",
  ]);
  // Terracotta belongs to PLA Matte, not to the line asked for: nothing in the line is chosen, but
  // the stored colour is still found among the loaded ones.
  const matte = colors("#B15533", "11200");
  expect([matte.chosen, matte.stored]).toEqual([undefined, matte.loaded[0]]);
  // A colour that the catalogue lacks gets a name made from its hue and hex, and no printers.
  expect(colors("#123456", "").stored).toMatchObject({ name: "Blue (#123456)", printers: [] });
  // Its catalogue has a colour twice, and a printer the second.
  const scarlet = { ...blue.offered[0], code: "10201", name: "Scarlet" } as ColorOption;
  const twice = { ...blue, offered: [{ ...scarlet, code: "10200", printers: [] }, scarlet] };
  // Both entries have the same name and hex but different codes. Only the one that a printer holds
  // remains, after the empty value for whichever tray fits.
  expect(swatches(twice, "").map(({ value }) => value)).toEqual(["", keyOf(scarlet)]);
  // The search ignores case, spare spaces and the order of the words.
  expect(found(blue.offered, " blue  DARK ").map(({ name }) => name)).toEqual(["Dark Blue"]);
});

test("a colour chosen for several plates is one that a reel of each one's filament can have", () => {
  const red = { color: "#C12E1F", colorCode: "10200" };
  // Gives the colour and code a bed ends up with when the choice is applied to its settings.
  const after = (settings: MessageInitShape<typeof SliceSettingsSchema>, choice = red) => {
    const now = withChoice(create(BedSchema, { settings }), choice, catalog).settings;
    return [now?.color, now?.colorCode];
  };
  expect(after({ filament: "Bambu PLA Basic" })).toEqual(["#C12E1F", "10200"]);
  // PETG HF has the same red under a code of its own, so 10200 becomes 33200.
  expect(after({ filament: "Bambu PETG HF" })).toEqual(["#C12E1F", "33200"]);
  // With any filament allowed no single reel is meant, so colour and code are both emptied.
  expect(after({ anyFilament: true })).toEqual(["", ""]);
  const terracotta = { color: "#B15533", colorCode: "11200" };
  // PETG HF has no Terracotta: the hex stays and the code goes, as it would name a reel of another
  // material.
  expect(after({ filament: "Bambu PETG HF" }, terracotta)).toEqual(["#B15533", ""]);
  // Another reel of the same material will do.
  expect(after({ filament: "Bambu PLA Basic" }, terracotta)).toEqual(["#B15533", "11200"]);
});

test("a brim says what the defaults are, and a length of its own stands among the others", () => {
  // 120 mm is not one of the usual lengths, so it must be sorted in between 100 and 150.
  const settings = create(SliceSettingsSchema, { brim: true, brimFromMm: 120 });
  const defaults = { material: "PETG", brim: true, brimFromMm: 150 };
  expect(brimChoices(settings, defaults).map(({ label }) => label)).toEqual([
    "PETG's default (parts 150 mm or longer)",
    "Every part",
    "Parts 100 mm or longer",
    "Parts 120 mm or longer",
    "Parts 150 mm or longer",
    "Parts 200 mm or longer",
    "Off",
  ]);
  expect(brimChoices(settings, undefined)[0]?.label).toBe("The preset's");
  // Defaults whose brim is off are worded like defaults that say nothing of it.
  expect(brimInfo({ ...defaults, brim: false })).toContain(
    "PETG's default is the preset's, set in",
  );
  expect(brimChoice("")).toEqual({ brim: undefined, brimFromMm: 0 });
});

test("things agree when each gives the same, records compared by what they hold", () => {
  // Two separate objects with equal contents, which a comparison by identity would call different.
  expect(agreed([{ a: [1] }, { a: [1] }], (one) => one)).toEqual({ a: [1] });
  expect(agreed([1, 1, 2], (one) => one)).toBe(MIXED);
});

test("what a bed kept of its project and what it did not are lists", () => {
  // The stray spaces and the full stop that only one list has must not reach the pieces.
  const note = "From a project.\nKept: plates; supports.\n Not kept: modifiers ";
  expect(noteParts(note)).toEqual({
    text: "From a project.",
    kept: ["plates", "supports"],
    notKept: ["modifiers"],
  });
});
