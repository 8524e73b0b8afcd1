// What filaments a bed prints in, and the trays that a printer takes them from.
import type { Bed, Printer, SliceFilament, SliceSummary, Tray } from "../../protocol";
import { guess } from "../../rules/colors";
import { isOf, trayHolds } from "../../rules/trays";
import { FILAMENTS, lineOfPreset } from "../slicer/filaments";

interface Needed {
  /** Empty = any. */
  material: string;
  /** Empty = any. */
  color: string;
  /** The maker's code of that colour, when known. */
  code: string;
}

/** What a bed's parts print in, sliced or not. */
export function filamentsOf({ settings, items }: Bed): Needed[] {
  const line = settings?.anyFilament ? undefined : lineOfPreset(settings?.filament ?? "");
  const material = line?.material ?? "";
  const needed = new Map<string, Needed>();
  for (const item of items) {
    const { color = "", colorCode: code = "" } = (item.color ? item : settings) ?? {};
    needed.set(`${color} ${code}`, { material, color, code });
  }
  return [...needed.values()];
}

/** A filament as a sentence names it, such as "red PLA". */
export function wordsFor({ material, color, code }: Needed): string {
  const known = FILAMENTS.flatMap(({ colors }) => colors).find(([, , one]) => one === code);
  const name = known?.[0] ?? guess(color);
  // The maker's own names, as "Jade White", stay as they are.
  const plain = name.includes(" ") ? name : name.toLowerCase();
  return [plain, material || "filament"].filter(Boolean).join(" ");
}

export const holds =
  ({ material, color, code }: Needed) =>
  (tray: Tray) =>
    (material ? isOf(tray, material) : tray.material !== "") && trayHolds(tray, color, code);

/** Slices tell no codes of their colours: their bed does. */
const codeOf = (bed: Bed | undefined, { color }: SliceFilament) =>
  (bed && filamentsOf(bed).find((one) => one.color === color)?.code) ?? "";

/** The tray that a printer takes one of a slice's filaments from. */
function trayFor(
  { trays }: Printer,
  bed: Bed | undefined,
  needed: SliceFilament,
): Tray | undefined {
  const { anyFilament, filament = "" } = bed?.settings ?? {};
  const { color } = needed;
  const material = anyFilament ? "" : needed.material;
  const fitting = trays.filter(holds({ material, color, code: codeOf(bed, needed) }));
  // Others of its material will do where the printer does not hold the very filament.
  const line = anyFilament ? undefined : lineOfPreset(filament);
  return fitting.find(({ filamentId }) => filamentId === line?.id) ?? fitting[0];
}

/** A slice in what the printer holds, where any colour or any filament would do. */
export function inItsFilaments(slice: SliceSummary, bed: Bed, printer: Printer): SliceSummary {
  const filaments = slice.filaments.map((filament) => {
    const tray = trayFor(printer, bed, filament);
    return filament.unused || !tray
      ? filament
      : { ...filament, material: tray.material, color: filament.color || tray.color };
  });
  const used = filaments.filter(({ unused }) => !unused);
  // The plate's own is what parts without a colour are printed in.
  const plain = slice.filaments.findIndex(({ unused, color }) => !unused && !color);
  const { material, color } = filaments[plain] ?? used[0] ?? slice;
  return { ...slice, filaments, material, color: slice.color || color };
}

/** The printer's trays while it prints a slice: those it takes its filaments from are in use. */
export function traysInUse(
  printer: Printer,
  bed: Bed | undefined,
  { filaments }: SliceSummary,
): Tray[] {
  const used = filaments
    .filter(({ unused }) => !unused)
    .map((filament) => trayFor(printer, bed, filament));
  return printer.trays.map((tray) => ({ ...tray, active: used.includes(tray) }));
}

/** Whether the trays in use still hold what a slice was to be printed in. */
export function holdsStill(
  { trays }: Printer,
  bed: Bed | undefined,
  { filaments }: SliceSummary,
): boolean {
  const used = filaments.filter(({ unused }) => !unused);
  const isWanted = used.map((one) => holds({ ...one, code: codeOf(bed, one) }));
  return trays.every((tray) => !tray.active || isWanted.some((isIt) => isIt(tray)));
}

/** A whole reel holds a kilogram, which its tag tells in percent. */
const GRAMS_IN_PERCENT = 10;

/** The trays once a print has taken its filament from them; an empty reel gives way to a new one. */
export function traysAfter(
  printer: Printer,
  bed: Bed | undefined,
  slice: SliceSummary | undefined,
  part: number,
): Tray[] {
  const used = slice?.filaments.filter(({ unused }) => !unused) ?? [];
  return printer.trays.map((was) => {
    const tray = { ...was, active: false };
    if (was.remainingPercent < 0) return tray;
    const own = used.filter((filament) => trayFor(printer, bed, filament) === was);
    const grams = own.reduce((sum, one) => sum + one.grams * part, 0);
    // Small prints take a percent now and then.
    const left = was.remainingPercent - Math.floor(grams / GRAMS_IN_PERCENT + Math.random());
    return { ...tray, remainingPercent: left > 0 ? left : left + 100 };
  });
}
