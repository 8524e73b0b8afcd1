/*
 * Holds the table of filament lines and the shared colour lists that they draw on, with small
 * helpers that build its rows. The catalog turns the table into presets and colours, and slicing
 * goes the other way, from a preset's name back to its line, to learn material and density. That
 * works only while each pair of vendor and name is unique, as the first match wins.
 */
import { withoutPrinter } from "../../rules/preset-names";

type Color = readonly [name: string, color: string, code: string];

/**
 * Density turns plastic into weight: 10,000 mm³ at 1.24 are 10 cm³, thus 12.4 g.
 */
type FilamentLine = {
  id: string;
  name: string;
  vendor: "Bambu" | "Generic";
  material: string;
  /** Grams in a cubic centimetre. */
  density: number;
  colors: readonly Color[];
};

const BASIC: readonly Color[] = [
  ["Jade White", "#FFFFFF", "10100"],
  ["Black", "#000000", "10101"],
  ["Gray", "#8E9089", "10103"],
  ["Red", "#C12E1F", "10200"],
  ["Orange", "#FF6A13", "10300"],
  ["Sunflower Yellow", "#FEC600", "10402"],
  ["Bambu Green", "#00AE42", "10501"],
  ["Turquoise", "#00B1B7", "10605"],
  ["Blue", "#0A2989", "10601"],
  ["Cobalt Blue", "#0056B8", "10604"],
  ["Purple", "#5E43B7", "10700"],
  ["Pink", "#F55A74", "10203"],
  ["Cocoa Brown", "#6F5034", "10802"],
];

const MATTE: readonly Color[] = [
  ["Ivory White", "#FFFFFF", "11100"],
  ["Charcoal", "#1F2021", "11101"],
  ["Ash Gray", "#9B9EA0", "11102"],
  ["Terracotta", "#B15533", "11203"],
  ["Mandarin Orange", "#F99963", "11300"],
  ["Lemon Yellow", "#F7D959", "11400"],
  ["Grass Green", "#61C680", "11500"],
  ["Dark Green", "#68724D", "11501"],
  ["Marine Blue", "#0078BF", "11600"],
  ["Lilac Purple", "#AE96D4", "11700"],
];

const PLAIN: readonly Color[] = [
  ["White", "#FFFFFF", "33100"],
  ["Black", "#000000", "33102"],
  ["Gray", "#ADB1B2", "33101"],
  ["Red", "#EB3A3A", "33200"],
  ["Orange", "#F75403", "33300"],
  ["Green", "#00AE42", "33500"],
  ["Blue", "#002E96", "33600"],
];

/**
 * Swaps the first two digits of a code and keeps the other three, so that lines share names and
 * shades but not codes: "33102" with "13" becomes "13102".
 */
const own = (colors: readonly Color[], start: string): readonly Color[] =>
  colors.map(([name, color, code]) => [name, color, start + code.slice(2)] as const);

const bambu = (
  id: string,
  name: string,
  material: string,
  density: number,
  colors: readonly Color[],
): FilamentLine => ({ id, name, vendor: "Bambu", material, density, colors });

/**
 * Without colours of its own, such a line adds a filament preset to the catalog but nothing to its
 * list of colours.
 */
const generic = (id: string, material: string, density: number): FilamentLine => ({
  id,
  name: material,
  vendor: "Generic",
  material,
  density,
  colors: [],
});

export const FILAMENTS: readonly FilamentLine[] = [
  bambu("B-PLA-BASIC", "PLA Basic", "PLA", 1.24, BASIC),
  bambu("B-PLA-MATTE", "PLA Matte", "PLA", 1.31, MATTE),
  bambu("B-PLA-SILK", "PLA Silk", "PLA", 1.31, own(PLAIN, "13")),
  bambu("B-PETG-BASIC", "PETG Basic", "PETG", 1.27, own(PLAIN, "30")),
  bambu("B-PETG-HF", "PETG HF", "PETG", 1.28, PLAIN),
  bambu("B-ABS", "ABS", "ABS", 1.05, own(PLAIN, "40")),
  bambu("B-ASA", "ASA", "ASA", 1.05, own(PLAIN, "45")),
  bambu("B-TPU-95A", "TPU 95A HF", "TPU", 1.22, own(PLAIN.slice(0, 4), "51")),
  generic("G-PLA", "PLA", 1.24),
  generic("G-PETG", "PETG", 1.27),
  generic("G-ABS", "ABS", 1.04),
  generic("G-ASA", "ASA", 1.04),
  generic("G-TPU", "TPU", 1.24),
];

/** A preset is named by its maker and its line, then perhaps by a printer: "… @BBL X1C". */
export const presetName = (line: FilamentLine) => `${line.vendor} ${line.name}`;

/**
 * Undefined for a preset outside the table; slicing then counts it as PLA of 1.24 g/cm³.
 */
export const lineOfPreset = (preset: string) =>
  FILAMENTS.find((line) => presetName(line) === withoutPrinter(preset));
