import { FileKind } from "../../../protocol";
import { plural, size } from "../../data/formats";
import { kindName } from "../../data/names";
import type { FileTab, Look } from "./opened.svelte";

/** What kind of file it is. */
export function kindOf({ file: { kind, plates } }: Look): string {
  if (kind !== FileKind.PROJECT) return kindName(kind);
  return plates > 1 ? `3MF, ${plural(plates, "plate")}` : "3MF";
}

/** Why what is chosen cannot be put on one bed; empty when it can. */
export function whyNoBed({ chosen, zip }: FileTab): string {
  const large = chosen.find(({ file }) => file.plates > 1);
  if (!large) return "";
  const plates = plural(large.file.plates, "plate");
  const others = chosen.length > 1 ? " Untick it to put the others on a bed." : "";
  return `${zip ? large.name : "It"} has ${plates}, so it can only be imported as beds.${others}`;
}

/** The line under an opened file's name. */
export function lineOf({ look, looks, phase, scad, zip }: FileTab): string {
  if (zip && phase === "ready") return `${plural(looks.length, "3D file")} in the zip`;
  if (!look) return "";
  const { file } = look.file;
  return [scad ? "OpenSCAD" : kindOf(look), file && size(file.size)].filter(Boolean).join(", ");
}
