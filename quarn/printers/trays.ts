import { create } from "@bufbuild/protobuf";
import { type Printer, type Tray, TraySchema, TraySource } from "../../protocol";
import { invalid } from "../refusals";
import { FILAMENTS } from "../slicer/filaments";

/** The external reel holder. */
export const EXTERNAL = 254;

export const trayName = ({ index }: Pick<Tray, "index">) =>
  index === EXTERNAL ? "the external reel holder" : `AMS slot ${index + 1}`;

/** A tray that holds a filament of the slicer's list. */
export function trayWith(
  index: number,
  filamentId: string,
  color: string,
  more: Partial<Pick<Tray, "source" | "remainingPercent" | "active" | "confirmedAt">> = {},
): Tray {
  const line = FILAMENTS.find(({ id }) => id === filamentId);
  if (!line) throw invalid("The slicer does not know that filament");
  const hex = color.toUpperCase();
  const [colorName = "", , colorCode = ""] = line.colors.find((one) => one[1] === hex) ?? [];
  return create(TraySchema, {
    index,
    external: index === EXTERNAL,
    material: line.material,
    filament: line.name,
    filamentId,
    color: hex,
    colorCode,
    colorName,
    remainingPercent: -1,
    source: TraySource.HAND,
    ...more,
  });
}

/** The printer with this tray in the place of the one it had there. */
export function withTray(printer: Printer, tray: Tray): Printer {
  const others = printer.trays.filter(({ index }) => index !== tray.index);
  return { ...printer, trays: [...others, tray].sort((a, b) => a.index - b.index) };
}
