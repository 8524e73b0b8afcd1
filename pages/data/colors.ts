/*
 * Names the colors of filaments and finds the color a part is drawn in. Trays and slice settings
 * both end in colorName, which tries the maker's code, then the color itself, then a guess. Slice
 * settings carry a preset name and no filament id, so the id is first looked up in the catalogue's
 * models.
 */
import type { Catalog, CatalogColor, CatalogModel, SliceSettings, Tray } from "../../protocol";
import { guess, parse } from "../../rules/colors";
import { withoutPrinter } from "../../rules/preset-names";

/**
 * Drawn when a part's color can't be parsed, as with an empty one.
 */
const PLAIN_PART = "#b4b9c0";

/** The colours offered for generic filaments. */
export const filamentColors = [
  { label: "Black", color: "#000000" },
  { label: "White", color: "#FFFFFF" },
  { label: "Gray", color: "#8E9089" },
  { label: "Red", color: "#C12E1F" },
  { label: "Orange", color: "#FF6A13" },
  { label: "Yellow", color: "#F4EE2A" },
  { label: "Bambu Green", color: "#00AE42" },
  { label: "Blue", color: "#0A2989" },
  { label: "Purple", color: "#5E43B7" },
  { label: "Pink", color: "#F55A74" },
  { label: "Dark Brown", color: "#7D6556" },
].map(({ label, color }) => ({ color, label, title: `${label}, ${color}` }));

/** What a filament's colour is called: as the catalogue has it, else a guess. */
export function colorName(
  table: CatalogColor[] | undefined,
  color: string,
  code = "",
  filamentId = "",
): string {
  // The code is tried first and the color isn't compared, so a match holds even if the two
  // disagree.
  const coded = code && table?.find((entry) => entry.code === code);
  if (coded) return coded.name;
  const wanted = color.toLowerCase();
  // Only an entry's first color is compared. An empty filament id narrows nothing.
  const named = (table ?? []).filter(
    (entry) =>
      entry.colors[0]?.toLowerCase() === wanted && (!filamentId || entry.filamentId === filamentId),
  );
  // The set folds entries that share a name; two different names leave the match open, and the
  // guess decides.
  const [name, ...others] = new Set(named.map((entry) => entry.name));
  return name !== undefined && others.length === 0 ? name : guess(color);
}

export function trayColorName(table: CatalogColor[] | undefined, tray: Tray): string {
  return tray.colorName || colorName(table, tray.color, tray.colorCode, tray.filamentId);
}

/** What a tray holds, in words. */
export function holds(table: CatalogColor[] | undefined, tray: Tray): string {
  return [tray.filament || tray.material, trayColorName(table, tray)].filter(Boolean).join(" ");
}

/**
 * Gives an empty string when nothing matches, which colorName takes as no filter.
 */
export function filamentIdOf(models: CatalogModel[], preset: string): string {
  const wanted = withoutPrinter(preset);
  for (const { filaments } of models) {
    const found = filaments.find((one) => one.filamentId && withoutPrinter(one.name) === wanted);
    if (found) return found.filamentId;
  }
  return "";
}

/**
 * Works before the catalogue is there: no models give an empty id, and no table leads to the
 * guess.
 */
export function settingsColorName(
  catalog: Catalog | undefined,
  { color, colorCode, filament }: SliceSettings,
): string {
  const filamentId = filamentIdOf(catalog?.models ?? [], filament);
  return colorName(catalog?.colors, color, colorCode, filamentId);
}

/** The colour a part is drawn in. */
export function partColor(filament: string): string {
  return parse(filament) ? filament.toLowerCase() : PLAIN_PART;
}
