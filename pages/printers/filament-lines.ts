/*
 * Builds the choices of filament and colour from the catalogue and from what the printers hold.
 * `lines` makes one entry for each filament id, Bambu's from the catalogue's colours and the
 * generic ones from its presets. The choice functions turn these into search entries and mark the
 * usual ones, while `startOf` and `recolor` pick a selection from them. A colour is chosen by its
 * `value`, which is a code for Bambu's lines and hex text for generic ones, so it has a meaning
 * only together with its line.
 */
import type { Catalog, Printer, Tray } from "../../protocol";
import { sameColor } from "../../rules/colors";
import { withoutPrinter } from "../../rules/preset-names";
import { filamentColors } from "../data/colors";
import type { Choice } from "../kit/floating/search-choices";

interface LineColor {
  /** The colour's code; for a generic filament its hex text. */
  value: string;
  label: string;
  color: string;
  code: string;
}

/** One filament as a person buys it, in all its colours. */
export interface FilamentLine {
  id: string;
  name: string;
  material: string;
  /** Bambu's own, not a generic one. */
  bambu: boolean;
  colors: LineColor[];
}

/** Bambu's usual filaments. */
export const COMMON = [
  "PLA Basic",
  "PLA Matte",
  "PETG Basic",
  "PETG HF",
  "PETG Translucent",
  "ABS",
  "ASA",
  "TPU 95A HF",
];

/**
 * The order here is the order of display; `rank` uses the positions.
 */
const MATERIALS = ["PLA", "PETG", "ABS", "ASA", "TPU"];

/**
 * Every generic line holds this same array, so changing the colours of one would change them all.
 */
const stockColors: LineColor[] = filamentColors.map(({ color, label }) => ({
  value: color,
  label,
  color,
  code: "",
}));

/**
 * One letter case lets `recolor` compare colours as plain text.
 */
export function hexOf(color: string | undefined): string {
  return color?.toUpperCase() ?? "";
}

export function usualPreset(name: string): boolean {
  return COMMON.some((common) => withoutPrinter(name) === `Bambu ${common}`);
}

export function materialOf(catalog: Catalog, filamentId: string, name: string): string {
  const presets = catalog.models.flatMap(({ filaments }) => filaments);
  const preset = presets.find((one) => one.filamentId === filamentId && one.material);
  // Without a preset that names a material, the first word of the filament's name serves: "PLA
  // Glow" gives "PLA".
  return (preset?.material ?? name.replace(/ .*$/s, "")).toUpperCase();
}

/** Orders materials: the usual ones first, the others by name. */
export function byMaterial(a: string, b: string): number {
  return rank(a) - rank(b) || a.localeCompare(b);
}

function rank(material: string): number {
  const at = MATERIALS.indexOf(material);
  // Materials off the list all get 5, one past the last position, so `byMaterial` sorts them by
  // name after the others.
  return at < 0 ? MATERIALS.length : at;
}

/** Every filament of the catalogue: Bambu's, then the generic ones. */
export function lines(catalog: Catalog | undefined): FilamentLine[] {
  if (!catalog) return [];
  const bambu = bambuLines(catalog);
  const generic = new Map<string, FilamentLine>();
  for (const preset of catalog.models.flatMap(({ filaments }) => filaments)) {
    const { filamentId: id, vendor } = preset;
    // The same preset can stand under several models; the first one with an id wins. An id that
    // Bambu's lines already have is passed over, so ids stay unique over both maps.
    if (vendor !== "Generic" || !id || bambu.has(id) || generic.has(id)) continue;
    const material = preset.material.toUpperCase();
    generic.set(id, {
      id,
      name: withoutPrinter(preset.name),
      material,
      bambu: false,
      colors: stockColors,
    });
  }
  return [...inOrder(bambu), ...inOrder(generic)];
}

function bambuLines(catalog: Catalog): Map<string, FilamentLine> {
  const found = new Map<string, FilamentLine>();
  for (const { filamentId: id, filament, name, code, colors } of catalog.colors) {
    const color = hexOf(colors[0]);
    // A colour without an id or a hex text cannot be chosen or shown, so it makes no line either.
    if (!id || !color) continue;
    let line = found.get(id);
    if (!line) {
      const material = materialOf(catalog, id, filament);
      line = { id, name: filament, material, bambu: true, colors: [] };
      found.set(id, line);
    }
    // The line is already in the map, so its later colours are added to the same object.
    line.colors.push({ value: code, label: name, color, code });
  }
  return found;
}

function inOrder(found: Map<string, FilamentLine>): FilamentLine[] {
  return [...found.values()].sort(
    (a, b) => byMaterial(a.material, b.material) || a.name.localeCompare(b.name),
  );
}

/** What the printers' trays hold now. */
export function holding(printers: readonly Printer[]): { ids: Set<string>; codes: Set<string> } {
  const trays = printers.flatMap((printer) => printer.trays);
  // An id counts only with a material beside it, whereas the colour codes below come from all
  // trays.
  const known = trays.filter(({ filamentId, material }) => filamentId && material);
  return {
    ids: new Set(known.map(({ filamentId }) => filamentId)),
    codes: new Set(trays.map(({ colorCode }) => colorCode).filter(Boolean)),
  };
}

export function lineChoices(all: readonly FilamentLine[], printers: readonly Printer[]): Choice[] {
  const { ids } = holding(printers);
  return all.map(({ id, name, material, bambu }) => ({
    value: id,
    label: name,
    detail: bambu ? material : `${material}, generic`,
    standard: (bambu && COMMON.includes(name)) || ids.has(id),
    match: `${id} ${material}`,
  }));
}

export function colorChoices(
  line: FilamentLine | undefined,
  printers: readonly Printer[],
): Choice[] {
  const { codes } = holding(printers);
  // Generic colours have an empty code, which `holding` filters out, so they are not marked as
  // standard.
  return (line?.colors ?? []).map(({ value, label, color, code }) => ({
    value,
    label,
    detail: code ? `${code}, ${color}` : color,
    color,
    standard: codes.has(code),
    match: `${code} ${color}`,
  }));
}

/** The line and the colour that come nearest to what a tray holds. */
export function startOf(all: readonly FilamentLine[], tray: Tray): { line: string; color: string } {
  const material = tray.material.toUpperCase();
  // The tray's own id is tried first, then the plain generic line of its material, then whatever
  // line comes first. The pattern takes one word after "Generic", so "Generic PLA" fits and
  // "Generic PLA Silk" does not.
  const line =
    all.find(({ id }) => id === tray.filamentId) ??
    all.find((one) => !one.bambu && one.material === material && /^Generic \w+$/.test(one.name)) ??
    all[0];
  if (!line) return { line: "", color: "" };
  // The code is the surer sign. An empty one is skipped, or it would match the first generic
  // colour for a tray without a code.
  const color =
    line.colors.find(({ code }) => code && code === tray.colorCode) ??
    line.colors.find((one) => sameColor(one.color, tray.color));
  return { line: line.id, color: color?.value ?? "" };
}

/** The colour of another line that is exactly the one chosen; empty when it has none. */
export function recolor(
  from: FilamentLine | undefined,
  to: FilamentLine | undefined,
  value: string,
): string {
  // The value is looked up in the old line first, because the same colour goes by another value in
  // the new one: "10100" is #FFFFFF, which is "33100" in PETG HF.
  const chosen = from?.colors.find((color) => color.value === value);
  return (chosen && to?.colors.find(({ color }) => color === chosen.color)?.value) ?? "";
}
