import { withoutPrinter } from "../../rules/preset-names";
import { listOf, type ProjectSettings } from "../mesh/three-mf-settings";
import { FILAMENTS, lineOfPreset, presetName } from "../slicer/filaments";

/** One of a project's filaments. */
interface ProjectFilament {
  /** As the project names it. */
  name: string;
  /** The preset here that comes nearest to it. */
  preset: string;
  /** "#" and six digits. */
  color: string;
  /** It has settings that are not as its preset has them. */
  isChanged: boolean;
}

const genericOf = (material = "") =>
  FILAMENTS.find((line) => line.vendor === "Generic" && line.material === material);

/** `number` counts from 1; one that the project does not have stands for its first. */
export function filamentAt(settings: ProjectSettings, number: number): ProjectFilament {
  const names = listOf(settings.filament_settings_id);
  const at = number <= names.length ? number : 1;
  const of = (key: string) => listOf(settings[key])[at - 1] ?? "";
  const name = names[at - 1] ?? "";
  const material = of("filament_type").toUpperCase();
  // The first of that list is what the process comes from.
  const parent = listOf(settings.inherits_group)[at] ?? "";
  const line =
    lineOfPreset(name) ??
    lineOfPreset(parent) ??
    genericOf(material) ??
    // Such as "PETG-CF".
    genericOf(material.split("-")[0]);
  return {
    name: withoutPrinter(name),
    preset: line ? presetName(line) : "Bambu PLA Basic",
    // Two more digits tell how clear it is.
    color: of("filament_colour").slice(0, 7).toUpperCase(),
    isChanged: changedIn(settings, at).length > 0,
  };
}

/** The maker's code of a colour in a filament. */
export const colorCodeOf = (preset: string, color: string) =>
  lineOfPreset(preset)?.colors.find(([, one]) => one === color)?.[2] ?? "";

/** What was changed in a project of its process, or of the filament with this number. */
export function changedIn(settings: ProjectSettings, number = 0): string[] {
  const changed = listOf(settings.different_settings_to_system)[number] ?? "";
  return changed.split(";").filter(Boolean);
}
