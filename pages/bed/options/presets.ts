import type { Catalog, CatalogModel, Printer, SliceSettings, Target } from "../../../protocol";
import { withoutModel } from "../../../rules/preset-names";
import { printsOn, targetModels } from "../../data/targets";
import { usualPreset } from "../../printers/filament-lines";

/** The value that stands for printing with whatever a printer holds. */
export const ANY_FILAMENT = "*";

/** The nozzle of a plate that names none, in mm. */
const USUAL_NOZZLE = 0.4;
/** Nozzles that differ by less, in mm, are the same. */
const SAME_NOZZLE = 0.01;

const USUAL_PROCESS = / (Standard|Fine|Draft|Optimal)$/;

interface PresetChoice {
  value: string;
  label: string;
  /** One of the usual, listed first. */
  standard: boolean;
}

/** What the slicer offers a plate. */
export interface Presets {
  processes: PresetChoice[];
  filaments: PresetChoice[];
  plateTypes: string[];
  /** The preset that prints in a filament, by the filament's id. */
  presetOf(filamentId: string): string | undefined;
}

type Plate = Pick<SliceSettings, "model" | "nozzle">;

export const nozzleOf = ({ nozzle }: Pick<SliceSettings, "nozzle">) => nozzle || USUAL_NOZZLE;

/** The printers that may print what has this target, but for those that cannot print anything. */
export function printersFor(target: Target | undefined, printers: readonly Printer[]): Printer[] {
  const isNamed = Boolean(target?.printerIds.length || target?.model);
  return printers.filter((printer) => printsOn(target, printer) && (isNamed || !printer.broken));
}

/** The printer models that may print a plate. */
export function modelsFor(
  catalog: Catalog | undefined,
  printers: Printer[],
  target: Target | undefined,
  plate: Plate,
): CatalogModel[] {
  const models = catalog?.models ?? [];
  return plate.model
    ? models.filter(({ model }) => model === plate.model)
    : targetModels(target, printers, models);
}

export function presetsFor(models: CatalogModel[], plate: Plate): Presets {
  // A plate that is tied to no model names its presets without one.
  const choiceOf = (name: string) => (plate.model ? name : withoutModel(name));
  const nozzle = nozzleOf(plate);
  const fits = ({ nozzles }: { nozzles: number[] }) =>
    nozzles.length === 0 || nozzles.some((one) => Math.abs(one - nozzle) < SAME_NOZZLE);

  const choicesOf = (
    presets: { name: string; nozzles: number[] }[],
    isUsual: (name: string) => boolean,
  ) => {
    const choices = new Map<string, PresetChoice>();
    for (const { name } of presets.filter(fits)) {
      const [value, label] = [choiceOf(name), withoutModel(name)];
      if (!choices.has(value)) choices.set(value, { value, label, standard: isUsual(label) });
    }
    return [...choices.values()];
  };
  const filaments = models.flatMap((model) => model.filaments);
  return {
    processes: choicesOf(
      models.flatMap((model) => model.processes),
      (name) => USUAL_PROCESS.test(name),
    ),
    filaments: [
      { value: ANY_FILAMENT, label: "Any filament", standard: true },
      ...choicesOf(filaments, usualPreset),
    ],
    plateTypes: [...new Set(models.flatMap((model) => model.plateTypes))],
    presetOf: (filamentId) => {
      const preset = filaments.find((one) => one.filamentId === filamentId && fits(one));
      return preset && choiceOf(preset.name);
    },
  };
}
