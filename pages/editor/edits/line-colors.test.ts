/*
 * Checks how a colour is carried between filaments, matched with loaded trays, offered for choice
 * and named once stored. One small catalogue and two printers serve all the tests, which only read
 * them. The filament lines looked up from the catalogue go into the option lists, and an option
 * from those lists goes on into the pick that changes a bed or part.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { CatalogSchema, PrinterSchema } from "../../../protocol";
import {
  asStored,
  chosenOf,
  holders,
  lineOf,
  moveColor,
  offered,
  others,
  pickColor,
} from "./line-colors";

const catalog = create(CatalogSchema, {
  models: [
    {
      filaments: [
        { name: "Bambu PLA Basic @BBL A1", filamentId: "B1", material: "PLA" },
        { name: "Bambu PLA Matte @BBL A1", filamentId: "B2", material: "PLA" },
        { name: "Generic PLA @A1", filamentId: "G1", vendor: "Generic", material: "PLA" },
      ],
    },
  ],
  colors: [
    { name: "Red", code: "10200", filament: "PLA Basic", filamentId: "B1", colors: ["#c12e1f"] },
    { name: "Ash", code: "11102", filament: "PLA Matte", filamentId: "B2", colors: ["#9b9ea0"] },
  ],
});
const printer = (name: string, ...trays: object[]) => create(PrinterSchema, { name, trays });
const printers = [
  printer("Anna", { material: "PLA", filamentId: "B1", color: "#C12E1F", colorCode: "10200" }),
  printer(
    "Bert",
    { material: "pla", color: "#123456", colorName: "Night" },
    { material: "PLA", filament: "PLA Matte", filamentId: "B2", color: "#000", colorCode: "11102" },
    { color: "#C12E1F" },
  ),
];
/**
 * The catalogue knows this preset only under its A1 name, so the lookup has to reach B1 whichever
 * printer the name ends in.
 */
const basic = lineOf(catalog, "Bambu PLA Basic @BBL X1C");
const generic = lineOf(catalog, "Generic PLA");

test("a colour goes on to another filament as the one that filament has, or as none", () => {
  // "old" is no code of the catalogue, so it can only show up in a result that was passed through
  // unread.
  const red = (preset: string) => moveColor(catalog, preset, "#c12e1f", "old");
  expect(red("Bambu PLA Basic")).toEqual({ color: "#C12E1F", colorCode: "10200" });
  expect(red("Bambu PLA Matte")).toEqual({ color: "", colorCode: "" });
  for (const preset of ["Generic PLA", ""])
    expect(red(preset)).toEqual({ color: "#C12E1F", colorCode: "" });
  const unread = moveColor(undefined, "Bambu PLA Matte", "#c12e1f", "old");
  expect(unread).toEqual({ color: "#c12e1f", colorCode: "old" });
});

test("a code says more than a colour, and a tray without material holds nothing", () => {
  expect(holders(printers, "PLA", "#ffffff", "10200")).toEqual(["Anna"]);
  // One step off in red still counts as the same colour when no code is given. Bert's last tray
  // has the exact red but no material, so he is not listed.
  expect(holders(printers, "PLA", "#C02E1F", "")).toEqual(["Anna"]);
  expect(holders(printers, "PLA", "", "")).toEqual(["Anna", "Bert"]);
});

test("a generic filament also offers what is loaded, a maker's what is loaded of its others", () => {
  expect(offered(basic, printers)).toEqual([
    { color: "#C12E1F", code: "10200", name: "Red", printers: ["Anna"] },
  ]);
  const night = { color: "#123456", code: "", name: "Night", printers: ["Bert"] };
  expect(offered(generic, printers)).toHaveLength(12);
  // Bert's "#000" tray comes after Night in the loop, so Night being last shows that it added no
  // option.
  expect(offered(generic, printers).at(-1)).toEqual(night);
  // Anna's tray is B1 itself and Night has no code, which leaves Bert's B2.
  const [ash] = others(basic, printers);
  expect(ash).toMatchObject({ name: "PLA Matte", code: "11102", line: "B2", printers: ["Bert"] });
  const changed = pickColor(ash, basic, (line) => `preset of ${line}`);
  expect(changed).toEqual({ filament: "preset of B2", color: "#000", colorCode: "11102" });
  expect(pickColor(ash, basic, () => undefined)).not.toHaveProperty("filament");
  expect(pickColor(undefined, basic, () => "")).toEqual({ color: "", colorCode: "" });
});

test("a stored colour that is not offered keeps its name", () => {
  expect(asStored(catalog, basic, printers, "#9b9ea0", "11102").name).toBe("PLA Matte Ash");
  expect(asStored(catalog, undefined, printers, "#FF0000", "")).toEqual({
    color: "#FF0000",
    code: "",
    name: "Red (#FF0000)",
    printers: [],
  });
  // Colour and code must both match: the red on offer has code 10200, not an empty one.
  expect(chosenOf(offered(basic, printers), "#C12E1F", "")).toBeUndefined();
});
