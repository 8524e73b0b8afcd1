import { type Bed, type Catalog, CatalogSchema, Topic } from "../../protocol";
import { withoutPrinter } from "../../rules/preset-names";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { messages } from "../table";
import { USUAL_PROCESS } from "./catalog";

/** The slicer's presets, kept with the files that draw its plates. */
export const catalogOf = once((quarn: Quarn) => {
  const id = () => "catalog";
  const table = quarn.records.table("catalog", messages(CatalogSchema, id), () =>
    quarn.changes.tell(Topic.PRESETS),
  );
  return {
    get value() {
      return table.get(id());
    },
    set value(catalog: Catalog | undefined) {
      if (catalog) table.put(catalog);
    },
  };
});

/** In mm. */
export const USUAL_NOZZLE = 0.4;
const USUAL_LAYER = 0.2;
const USUAL_WALLS = 2;
const USUAL_INFILL = 15;
/** In parts of the nozzle's width. */
const THICKEST = 0.75;

/** Whether layers do not stick to one another as this nozzle lays them. */
export const isTooThick = (layer: number, nozzle: number) => layer > THICKEST * nozzle;

/** How a part is filled with plastic. */
export interface Filling {
  /** In mm. */
  layer: number;
  walls: number;
  /** From 0 to 1. */
  infill: number;
}

type Overrides = Record<string, string>;

function numberIn(overrides: Overrides, key: string): number | undefined {
  const number = Number.parseFloat(overrides[key] ?? "");
  return number >= 0 ? number : undefined;
}

/** What the slicer's own settings of a part, or inside a volume of it, make of how it is filled. */
export function filledWith(overrides: Overrides, { layer, walls, infill }: Filling): Filling {
  const percent = numberIn(overrides, "sparse_infill_density");
  return {
    layer: numberIn(overrides, "layer_height") || layer,
    walls: numberIn(overrides, "wall_loops") ?? walls,
    infill: percent === undefined ? infill : percent / 100,
  };
}

export const processOf = ({ settings }: Pick<Bed, "settings">) =>
  withoutPrinter(settings?.process || USUAL_PROCESS);

/** How a bed's parts are filled unless they have settings of their own. */
export function fillingOf({ settings }: Pick<Bed, "settings">): Filling {
  const usual = {
    layer: Number.parseFloat(processOf({ settings })) || USUAL_LAYER,
    walls: settings?.walls || USUAL_WALLS,
    infill: (settings?.infillPercent || USUAL_INFILL) / 100,
  };
  return filledWith(settings?.overrides ?? {}, usual);
}

/** Why a printer cannot print a bed with its presets, in a sentence; empty when it can. */
export function presetProblem(catalog: Catalog | undefined, bed: Bed, printer: string): string {
  const model = catalog?.models.find((one) => one.model === printer);
  if (!model) return "";
  const { settings } = bed;
  const nozzle = settings?.nozzle || USUAL_NOZZLE;
  const problemOf = (kind: string, name: string, list: { name: string; nozzles: number[] }[]) => {
    const preset = list.find((one) => withoutPrinter(one.name) === name);
    if (!preset) return `The ${printer} has no ${kind} "${name}"`;
    const fits = preset.nozzles.length === 0 || preset.nozzles.includes(nozzle);
    return fits ? "" : `The ${kind} "${name}" is not for a nozzle of ${nozzle} mm`;
  };
  const filament = settings?.anyFilament ? "" : withoutPrinter(settings?.filament ?? "");
  const filling = fillingOf(bed);
  const layers = bed.items.map(({ overrides }) => filledWith(overrides, filling).layer);
  return (
    problemOf("process", processOf(bed), model.processes) ||
    (filament && problemOf("filament", filament, model.filaments)) ||
    (isTooThick(Math.max(filling.layer, ...layers), nozzle)
      ? `Its layers are too thick for a nozzle of ${nozzle} mm`
      : "")
  );
}
