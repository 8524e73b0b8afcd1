/*
 * Turns a printer's changer and its settings into what the pages show. Settings travel as lists of
 * keyed values: `merged` lays a printer's own over its kind's, `ordered` puts them in display
 * order, and `settingShort` gives each a brief text. The badge is chosen by the first state that
 * applies, from not set up down to the count of plates. Nothing here keeps state or changes its
 * arguments.
 */
import {
  type Catalog,
  type ChangerKind,
  ChangerSort,
  type PlateChanger,
  type PresetSetting,
} from "../../../protocol";
import type { Look } from "../../data/state-badges";

export const END_GCODE = "machine_end_gcode";
export const KEEP_OUT = "bed_exclude_area";

/** The settings that have a name of their own, in the order they are shown. */
export const names: Record<string, string> = {
  [END_GCODE]: "End G-code",
  machine_start_gcode: "Start G-code",
  change_filament_gcode: "Filament change G-code",
  layer_change_gcode: "Layer change G-code",
  [KEEP_OUT]: "Kept clear",
  printable_height: "Printable height",
};

const LONGEST = 60;

/** The kinds that fit a printer model. */
export function fitting(kinds: readonly ChangerKind[], model: string): ChangerKind[] {
  // A kind that lists no models fits every model.
  return kinds.filter(({ models }) => models.length === 0 || models.includes(model));
}

export function setting(
  settings: readonly PresetSetting[] | undefined,
  key: string,
): PresetSetting | undefined {
  return settings?.find((one) => one.key === key);
}

export function text(one: PresetSetting | undefined): string {
  return one?.values.join(",") ?? "";
}

/** A kind's settings with a printer's own laid over them. */
export function merged(
  kind: ChangerKind | undefined,
  own: readonly PresetSetting[],
): PresetSetting[] {
  // The mere presence of a key among the printer's own drops the kind's setting, so an own setting
  // without values can blank it.
  const others = (kind?.settings ?? []).filter(({ key }) => !setting(own, key));
  return [...others, ...own].sort((a, b) => a.key.localeCompare(b.key));
}

export function ordered(settings: readonly PresetSetting[]): PresetSetting[] {
  const known = Object.keys(names);
  // 99 lies beyond the six places in `names`, so unnamed keys tie with each other and are then
  // sorted by key.
  const place = ({ key }: PresetSetting) => (known.includes(key) ? known.indexOf(key) : 99);
  return settings.toSorted((a, b) => place(a) - place(b) || a.key.localeCompare(b.key));
}

export function settingName(key: string): string {
  return names[key] ?? key;
}

export function settingShort(one: PresetSetting): string {
  const whole = text(one);
  const lines = whole.split("\n").length;
  if (lines > 1) return `${lines} lines`;
  if (one.key === "printable_height") return `${whole} mm`;
  // The cut leaves 57 characters and the ellipsis. An empty text falls through to "None".
  return (whole.length > LONGEST ? `${whole.slice(0, LONGEST - 3)}…` : whole) || "None";
}

/** A printer model's plate in millimetres, and how its prints end. */
export function plateOf(
  catalog: Catalog | undefined,
  model: string,
): { x: number; y: number; endGcode: string } {
  const found = catalog?.models.find((one) => one.model === model);
  // The machine with a 0.4 nozzle is preferred, then the first one. For the bed sizes below, `||`
  // turns a 0 into 256 as well, which `??` would keep.
  const machine = found?.machines.find(({ nozzle }) => nozzle === 0.4) ?? found?.machines[0];
  return {
    x: found?.bedX || 256,
    y: found?.bedY || 256,
    endGcode: machine?.endGcode ?? "",
  };
}

export function sortWords(sort: ChangerSort): string {
  return sort === ChangerSort.CLEARER ? "Clears its plate" : "Plate stack";
}

export function stackLook({ askedToLoad, platesLeft, platesLoaded }: PlateChanger): Look {
  // A request to load comes before the count, so it shows even with plates left: asked with 2 left
  // gives "Load plates".
  if (askedToLoad) return { label: "Load plates", tone: "orange" };
  if (platesLeft === 0) return { label: "Last plate", tone: "orange" };
  return { label: `${platesLeft} of ${platesLoaded} plates`, tone: "neutral" };
}

export function platesLook(changer: PlateChanger): Look {
  if (!changer.ready) return { label: "Not set up", tone: "gray" };
  if (changer.sort === ChangerSort.CLEARER) return { label: "Clears itself", tone: "neutral" };
  return stackLook(changer);
}
