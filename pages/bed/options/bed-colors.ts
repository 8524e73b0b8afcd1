import type { Catalog, Printer } from "../../../protocol";
import { having } from "../../../rules/search-words";
import {
  asStored,
  type ColorOption,
  chosenOf,
  offered,
  others,
  type StoredColor,
} from "../../editor/edits/line-colors";
import type { FilamentLine } from "../../printers/filament-lines";

/** The colours that a bed or a part can print in, and the one that it does. */
interface BedColors {
  /** The filament's own. */
  offered: ColorOption[];
  /** Of other filaments of its material, in printers now. */
  loaded: ColorOption[];
  /** The one chosen, if it is the filament's own. */
  chosen: ColorOption | undefined;
  /** The one chosen, if it is not. */
  stored: ColorOption | undefined;
}

export function bedColors(
  catalog: Catalog | undefined,
  line: FilamentLine | undefined,
  printers: readonly Printer[],
  { color, colorCode }: StoredColor,
): BedColors {
  const [own, loaded] = [offered(line, printers), others(line, printers)];
  const chosen = chosenOf(own, color, colorCode);
  const stored =
    color && !chosen
      ? (chosenOf(loaded, color, colorCode) ?? asStored(catalog, line, printers, color, colorCode))
      : undefined;
  return { offered: own, loaded, chosen, stored };
}

/** Tells a colour from others of its filament, which may look the same. */
export const keyOf = ({ code, color }: ColorOption): string => code + color;

/** The colours at hand: those that printers hold and the one chosen, after any colour. */
export function swatches({ offered, chosen }: BedColors, lineName: string) {
  const any = {
    color: "",
    value: "",
    label: "Any",
    title: `Print from whichever tray holds ${lineName || "the filament"}`,
  };
  const shown = offered.filter((one) => one.printers.length > 0 || one === chosen);
  return [
    any,
    ...shown.map((one) => ({
      color: one.color,
      value: keyOf(one),
      label: one.name,
      title: `${lineName} ${one.name}, ${one.color}: ${one.printers.join(", ") || "not loaded in any printer"}`,
    })),
  ];
}

/** The colours whose names hold every word that was typed. */
export function found(options: readonly ColorOption[], typed: string): ColorOption[] {
  const isFound = having(typed);
  return options.filter(({ name }) => isFound(name));
}
