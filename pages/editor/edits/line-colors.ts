import type { Catalog, Printer, SliceSettings } from "../../../protocol";
import { guess, parse } from "../../../rules/colors";
import { isOf, trayHolds } from "../../../rules/trays";
import { filamentIdOf } from "../../data/colors";
import { type FilamentLine, hexOf, lines, materialOf } from "../../printers/filament-lines";

/** A colour as a bed or a part keeps it: empty texts for none of its own. */
export interface StoredColor {
  color: string;
  colorCode: string;
}

/** A colour to choose from. */
export interface ColorOption {
  color: string;
  /** The catalogue's code; empty where it has none. */
  code: string;
  name: string;
  /** Names of the printers that hold it. */
  printers: string[];
  /** Its filament's id, where that is another one than in use. */
  line?: string;
}

export const NO_COLOR: StoredColor = { color: "", colorCode: "" };

const linesBy = new WeakMap<Catalog, Map<string, FilamentLine>>();

/** The filament that a preset prints in. */
export function lineOf(catalog: Catalog | undefined, preset: string): FilamentLine | undefined {
  if (!catalog || !preset) return undefined;
  let known = linesBy.get(catalog);
  if (!known) {
    known = new Map(lines(catalog).map((line) => [line.id, line]));
    linesBy.set(catalog, known);
  }
  return known.get(filamentIdOf(catalog.models, preset));
}

/** The preset of the filament that settings print in; empty for any filament. */
export function filamentIn(settings: SliceSettings | undefined): string {
  return !settings || settings.anyFilament ? "" : settings.filament;
}

/** What becomes of a colour when its bed or part goes on to another filament. */
export function moveColor(
  catalog: Catalog | undefined,
  preset: string,
  color: string,
  code: string,
): StoredColor {
  if (!color) return NO_COLOR;
  if (!catalog?.colors.length) return { color, colorCode: code };
  const line = lineOf(catalog, preset);
  const wanted = hexOf(color);
  if (!line?.bambu) return { color: wanted, colorCode: "" };
  const same = line.colors.find((one) => one.color === wanted);
  return same ? { color: same.color, colorCode: same.code } : NO_COLOR;
}

/** A colour chosen for plates of several filaments at once, as one of them can print it. */
export function colorFor(
  catalog: Catalog | undefined,
  preset: string,
  { color, colorCode }: StoredColor,
): StoredColor {
  const line = lineOf(catalog, preset);
  const known = catalog?.colors.find(({ code }) => code === colorCode);
  if (!catalog || !line || !known || known.filamentId === line.id) return { color, colorCode };
  const own = moveColor(catalog, preset, color, colorCode);
  if (own.color) return own;
  const isAlike = materialOf(catalog, known.filamentId, known.filament) === line.material;
  // No reel of another material has this code.
  return { color, colorCode: isAlike ? colorCode : "" };
}

/** Names of the printers that hold the material in that colour. */
export function holders(
  printers: readonly Printer[],
  material: string,
  color: string,
  code: string,
): string[] {
  return printers
    .filter(({ trays }) =>
      trays.some((tray) => isOf(tray, material) && trayHolds(tray, color, code)),
    )
    .map(({ name }) => name);
}

const traysOf = (printers: readonly Printer[], { material }: FilamentLine) =>
  printers.flatMap(({ trays }) => trays).filter((tray) => isOf(tray, material));

/** The filament's colours; for a generic one also those that printers hold. */
export function offered(
  line: FilamentLine | undefined,
  printers: readonly Printer[],
): ColorOption[] {
  if (!line) return [];
  const holdersOf = (color: string, code: string) => holders(printers, line.material, color, code);
  const options: ColorOption[] = line.colors.map(({ color, code, label }) => ({
    color,
    code,
    name: label,
    printers: holdersOf(color, code),
  }));
  if (line.bambu) return options;
  for (const tray of traysOf(printers, line)) {
    const color = hexOf(tray.color);
    if (!parse(color) || options.some((option) => option.color === color)) continue;
    const name = tray.colorName || guess(color);
    options.push({ color, code: "", name, printers: holdersOf(color, "") });
  }
  return options;
}

/** Colours of other filaments of the same material that printers hold. */
export function others(
  line: FilamentLine | undefined,
  printers: readonly Printer[],
): ColorOption[] {
  if (!line) return [];
  const options = new Map<string, ColorOption>();
  for (const { color, colorCode: code, colorName, filament, filamentId } of traysOf(
    printers,
    line,
  )) {
    if (!code || !filamentId || filamentId === line.id || options.has(code)) continue;
    options.set(code, {
      color: hexOf(color),
      code,
      name: [filament, colorName].filter(Boolean).join(" "),
      printers: holders(printers, line.material, color, code),
      line: filamentId,
    });
  }
  return [...options.values()];
}

/** A colour that was chosen once and that the filament in use does not offer. */
export function asStored(
  catalog: Catalog | undefined,
  line: FilamentLine | undefined,
  printers: readonly Printer[],
  color: string,
  code: string,
): ColorOption {
  const known = code ? catalog?.colors.find((one) => one.code === code) : undefined;
  return {
    color,
    code,
    name: known ? `${known.filament} ${known.name}` : `${guess(color)} (${color})`.trim(),
    printers: line ? holders(printers, line.material, color, code) : [],
    ...(known && { line: known.filamentId }),
  };
}

/** What choosing a colour changes; `presetOf` gives the preset that prints in a filament. */
export function pickColor(
  option: ColorOption | undefined,
  line: FilamentLine | undefined,
  presetOf: (line: string) => string | undefined,
): StoredColor & { filament?: string } {
  if (!option) return NO_COLOR;
  const chosen = { color: option.color, colorCode: option.code };
  const filament = option.line && option.line !== line?.id && presetOf(option.line);
  return filament ? { filament, ...chosen } : chosen;
}

export function chosenOf(
  options: readonly ColorOption[],
  color: string,
  code: string,
): ColorOption | undefined {
  return color
    ? options.find((option) => option.color === color && option.code === code)
    : undefined;
}
