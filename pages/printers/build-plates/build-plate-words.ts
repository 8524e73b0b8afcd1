import {
  type BuildPlate,
  BuildPlateSide,
  type Catalog,
  type PrinterBuildPlate,
} from "../../../protocol";

/** What a printer's build-plate pop-up holds to add another plate. */
export const ADD_PLATE = "add";
/** What it holds while no plate is recorded. */
export const NONE = "";

type Named = Pick<BuildPlate, "name" | "type">;
/** A plate on a printer, as printers and prints record it. */
type PlateOn = Pick<PrinterBuildPlate, "name" | "type" | "sideName">;

export function plateTypes(catalog: Catalog | undefined): string[] {
  return [...new Set(catalog?.models.flatMap((model) => model.plateTypes))];
}

export function sideName(
  { firstSide, secondSide }: Pick<BuildPlate, "firstSide" | "secondSide">,
  side: BuildPlateSide,
): string {
  if (side === BuildPlateSide.SECOND) return secondSide || "second side";
  return firstSide || "first side";
}

export function plateName({ name, type }: Named): string {
  return name || type;
}

export function onWords(plate: PlateOn | undefined): string {
  if (!plate) return "";
  const side = plate.sideName && `${plate.sideName} up`;
  return [plateName(plate), side].filter(Boolean).join(" · ");
}

/** Tells also the type of a plate that has a name. */
export function onFull(plate: PlateOn | undefined): string {
  return plate?.name ? `${onWords(plate)} · ${plate.type}` : onWords(plate);
}

export function choiceOf(plate: Pick<PrinterBuildPlate, "id" | "side"> | undefined): string {
  return plate?.id ? `${plate.id}:${plate.side}` : NONE;
}

export function parseChoice(value: string): { id: string; side: BuildPlateSide } {
  const [id = "", side] = value.split(":");
  if (side === "2") return { id, side: BuildPlateSide.SECOND };
  return { id, side: side === "1" ? BuildPlateSide.FIRST : BuildPlateSide.UNSPECIFIED };
}

export function whereWords(plate: BuildPlate, printerName: (id: string) => string): string {
  if (!plate.printerId) return "On no printer";
  return `On ${printerName(plate.printerId)}, ${sideName(plate, plate.sideUp)} up`;
}

/** What a printer's build-plate pop-up offers: each plate once for each of its sides. */
export function plateChoices(
  plates: readonly BuildPlate[],
  printerId: string,
  printerName: (id: string) => string,
): { value: string; label: string }[] {
  const sides = plates.flatMap((plate) =>
    [BuildPlateSide.FIRST, BuildPlateSide.SECOND].map((side) => {
      const { id, name, type, printerId: on } = plate;
      const words = `${plateName(plate)} · ${sideName(plate, side)} up${name ? ` (${type})` : ""}`;
      const elsewhere = on && on !== printerId ? ` · now on ${printerName(on)}` : "";
      return { value: choiceOf({ id, side }), label: words + elsewhere };
    }),
  );
  return [
    { value: NONE, label: "None recorded" },
    ...sides,
    { value: ADD_PLATE, label: "Add another build plate…" },
  ];
}
