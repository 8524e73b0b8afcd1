/*
 * Runs the filament choices against one small catalogue: which lines come out of it, where a
 * tray's choice starts, how a colour carries over to another line and what is offered first. The
 * ids beginning with B are in the colour list, those with G are generic presets.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { CatalogSchema, PrinterSchema, TraySchema } from "../../protocol";
import {
  byMaterial,
  colorChoices,
  lineChoices,
  lines,
  recolor,
  startOf,
  usualPreset,
} from "./filament-lines";

const color = (filamentId: string, filament: string, name: string, code: string, hex: string) => ({
  filamentId,
  filament,
  name,
  code,
  colors: [hex],
});
const generic = (filamentId: string, name: string, material: string) => ({
  filamentId,
  name,
  material,
  vendor: "Generic",
});
/**
 * G2 stands before G1, and PETG HF before the PLA lines, so that the sorting shows. B1 is also a
 * generic preset, which must not make a second line but does lend its material. The colour without
 * an id must drop out.
 */
const catalog = create(CatalogSchema, {
  models: [
    {
      filaments: [
        generic("G2", "Generic PLA Silk @A1", "PLA"),
        generic("G1", "Generic PLA @A1", "PLA"),
        generic("G3", "Generic PETG @A1", "PETG"),
        generic("B1", "Generic twin of a Bambu line", "PLA"),
      ],
    },
  ],
  colors: [
    color("B3", "PETG HF", "White", "33100", "#ffffff"),
    color("B1", "PLA Basic", "Jade White", "10100", "#ffffff"),
    color("B1", "PLA Basic", "Red", "10200", "#c12e1f"),
    color("B2", "PLA Glow", "Green", "15500", "#a1ffac"),
    color("", "Unknown", "Black", "1", "#000000"),
  ],
});
const all = lines(catalog);
const line = (id: string) => all.find((one) => one.id === id);

test("Bambu's filaments come before the generic ones, by material and name", () => {
  expect(all.map(({ id, name, material }) => [id, name, material])).toEqual([
    ["B1", "PLA Basic", "PLA"],
    ["B2", "PLA Glow", "PLA"],
    ["B3", "PETG HF", "PETG"],
    ["G1", "Generic PLA", "PLA"],
    ["G2", "Generic PLA Silk", "PLA"],
    ["G3", "Generic PETG", "PETG"],
  ]);
  // PA and PC are not among the usual materials, so they share the last rank and go by name.
  expect(["TPU", "PLA", "PA", "ABS", "PETG", "ASA", "PC"].sort(byMaterial)).toEqual(
    "PLA PETG ABS ASA TPU PA PC".split(" "),
  );
});

test.each([
  ["its id and colour code", { filamentId: "B1", colorCode: "10200" }, ["B1", "10200"]],
  [
    "a code the line lacks, by the colour",
    { filamentId: "B1", colorCode: "9", color: "#C03020" },
    ["B1", "10200"],
  ],
  [
    "its material, as the plain generic line",
    { material: "pla", color: "#010101" },
    ["G1", "#000000"],
  ],
  ["nothing that is known", { material: "PVA", color: "#123456" }, ["B1", ""]],
])("a tray's choice starts from %s", (_, tray, [id, value]) => {
  // Code "9" is not in B1, so the similar red #C12E1F is taken. For "pla" the plain "Generic PLA"
  // is found and not "Generic PLA Silk". PVA matches nothing, so the first line stands in without
  // a colour.
  expect(startOf(all, create(TraySchema, tray))).toEqual({ line: id, color: value });
});

test("another line keeps exactly the same colour, or none", () => {
  expect(recolor(line("B1"), line("B3"), "10100")).toBe("33100");
  // A generic line has no colour codes, so its value is the hex text itself.
  expect(recolor(line("B1"), line("G1"), "10100")).toBe("#FFFFFF");
  expect(recolor(line("B1"), line("B2"), "10100")).toBe("");
});

test("what the printers hold is offered first", () => {
  const tray = { filamentId: "G3", material: "PETG", colorCode: "10200" };
  const printers = [create(PrinterSchema, { trays: [tray] })];
  const usual = (choices: { value: string; standard?: boolean | undefined }[]) =>
    choices.filter(({ standard }) => standard).map(({ value }) => value);
  // B1 and B3 are common names; G3 is there because a tray holds it.
  expect(usual(lineChoices(all, printers))).toEqual(["B1", "B3", "G3"]);
  // The code counts although the tray that has it holds G3: codes are gathered apart from filament
  // ids.
  expect(usual(colorChoices(line("B1"), printers))).toEqual(["10200"]);
  expect(usual(colorChoices(line("G1"), printers))).toEqual([]);
});

test("only Bambu's common presets count as usual", () => {
  const names = ["Bambu PLA Basic @BBL X1C", "PLA Basic", "Bambu PLA Silk @BBL A1"];
  // The second name lacks "Bambu", and the third is not on the common list.
  expect(names.map(usualPreset)).toEqual([true, false, false]);
});
