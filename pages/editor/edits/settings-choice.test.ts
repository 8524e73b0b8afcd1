/*
 * Checks what a plate and its parts become when some slicing settings are chosen. Each test builds
 * a fresh plate, applies one choice through the same helper and compares the outcome with the
 * fields that should differ. The cases cover preset names per printer model, fields that reset
 * others, overrides that give way to a field, and colours that follow a filament.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedSchema, CatalogSchema, type SliceSettingsSchema } from "../../../protocol";
import { type SettingsChoice, withChoice } from "./settings-choice";

const preset = (name: string, filamentId = "") => ({ name, filamentId, material: "PLA" });
/**
 * Both filaments have the same red under different codes, so only the code shows whether a colour
 * was moved from one to the other.
 */
const catalog = create(CatalogSchema, {
  models: [
    {
      model: "A1",
      processes: [{ name: "0.20mm Standard @BBL A1" }],
      filaments: [preset("Bambu PLA Basic @BBL A1", "B1"), preset("Bambu PLA Matte @BBL A1", "B2")],
    },
    { model: "X1C", processes: [{ name: "0.20mm Standard @BBL X1C" }] },
  ],
  colors: [
    { name: "Red", code: "10200", filament: "PLA Basic", filamentId: "B1", colors: ["#c12e1f"] },
    { name: "Red", code: "11200", filament: "PLA Matte", filamentId: "B2", colors: ["#c12e1f"] },
  ],
});

/**
 * Part "a" has a colour of its own and "b" has none, so "b" must come through any change of
 * filament without one.
 */
const after = (settings: MessageInitShape<typeof SliceSettingsSchema>, choice: SettingsChoice) => {
  const items = [{ id: "a", color: "#C12E1F", colorCode: "10200" }, { id: "b" }];
  return withChoice(create(BedSchema, { settings, items }), choice, catalog);
};

const basic = { filament: "Bambu PLA Basic", color: "#C12E1F", colorCode: "10200" };

// Each row holds a title, the settings before, the choice and the fields expected after.
test.each([
  ["nothing else", basic, { walls: 3 }, { ...basic, walls: 3 }],
  [
    "a preset by the name of its own printer",
    { model: "X1C" },
    { process: "0.20mm Standard @BBL A1" },
    { process: "0.20mm Standard @BBL X1C" },
  ],
  [
    "a preset without a printer by its bare name",
    {},
    { process: "0.20mm Standard @BBL A1" },
    { process: "0.20mm Standard" },
  ],
  ["a colour without the old one's code", basic, { color: "#000000" }, { colorCode: "" }],
  [
    "a filament in place of any, with the plate's colour as that filament has it",
    { ...basic, anyFilament: true },
    { filament: "Bambu PLA Matte" },
    { anyFilament: false, filament: "Bambu PLA Matte", colorCode: "11200" },
  ],
  ["any filament and so any colour", basic, { anyFilament: true }, { filament: "", color: "" }],
  ["a brim for every part", { brimFromMm: 100 }, { brim: true }, { brim: true, brimFromMm: 0 }],
  [
    "one override among those the plate has",
    { overrides: { a: "1", angle: "30" } },
    { overrides: { angle: "45" } },
    { overrides: { a: "1", angle: "45" } },
  ],
])("a plate gets %s", (_, settings, choice, expected) => {
  // Only the fields a row names are compared, so a row says nothing of others that changed.
  expect(after(settings, choice).settings).toMatchObject(expected);
});

test("what is chosen as undefined is taken off", () => {
  const settings = { brim: true, overrides: { a: "1", angle: "30" } };
  const choice = { brim: undefined, overrides: { angle: undefined } };
  const now = after(settings, choice).settings;
  // The "in" check tells a removed field from one that is present but undefined, which toEqual
  // would treat alike.
  expect([now && "brim" in now, now?.overrides]).toEqual([false, { a: "1" }]);
});

// An infill of 0 is a choice too: the override goes because the field is present, whatever its
// value.
test.each([
  ["layer_height", { process: "0.20mm Standard" }],
  ["sparse_infill_density", { infillPercent: 0 }],
  ["wall_loops", { walls: 3 }],
])(
  "%s of a project gives way to what is chosen in its place, and to nothing else",
  (key, choice) => {
    const overrides = { layer_height: "0.14", sparse_infill_density: "12.5%", wall_loops: "999" };
    // Takes the key under test out, so that the other two overrides must survive unchanged.
    const { [key]: _, ...others } = { ...overrides } as Record<string, string>;
    expect(after({ overrides }, choice).settings).toMatchObject(choice);
    expect(after({ overrides }, choice).settings?.overrides).toEqual(others);
    expect(after({ overrides }, { plateType: "Cool Plate" }).settings?.overrides).toEqual(
      overrides,
    );
  },
);

test("parts with a colour of their own follow their plate to another filament", () => {
  const colors = (choice: SettingsChoice) =>
    after(basic, choice).items.map(({ colorCode }) => colorCode);
  // The filament stays the same with this choice, so the parts are left alone.
  expect(colors({ walls: 2 })).toEqual(["10200", ""]);
  expect(colors({ filament: "Bambu PLA Matte" })).toEqual(["11200", ""]);
});
