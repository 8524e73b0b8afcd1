import type { MessageInitShape } from "@bufbuild/protobuf";
import { type BedItemSchema, type SliceSettingsSchema, Supports, VolumeKind } from "../../protocol";
import { supportChoices, supportsOf } from "../../rules/support-kinds";
import type { Project, ProjectObject } from "../mesh/three-mf";
import type { Settings } from "../mesh/three-mf-settings";
import { MODELS, PLATE_TYPES, PROCESSES } from "../slicer/catalog";
import { lineOfPreset, presetName, withoutPrinter } from "../slicer/filaments";

type Fields<T> = Exclude<T, { $typeName: string }>;
type SliceFields = Fields<MessageInitShape<typeof SliceSettingsSchema>>;
type Told = Pick<Project, "settings">;
type ItemFields = Fields<MessageInitShape<typeof BedItemSchema>>;

/** Settings of the slicer that are handed on as they are, and what they are called in a note. */
const HANDED_ON: Record<string, string> = {
  layer_height: "layer height",
  wall_loops: "walls",
  sparse_infill_density: "infill",
  support_threshold_angle: "support angle",
  sparse_infill_pattern: "infill pattern",
  top_shell_layers: "top layers",
  bottom_shell_layers: "bottom layers",
  seam_position: "seam",
};

/** Those that a bed and its parts have fields for. */
const OWN = new Set(["enable_support", "support_type", "brim_type", "extruder"]);

const VOLUMES: Record<string, VolumeKind> = {
  negative_part: VolumeKind.NEGATIVE,
  modifier_part: VolumeKind.MODIFIER,
  support_blocker: VolumeKind.SUPPORT_BLOCKER,
  support_enforcer: VolumeKind.SUPPORT_ENFORCER,
};

export const kindOfVolume = (kind: string): VolumeKind => VOLUMES[kind] ?? VolumeKind.UNSPECIFIED;

/** What became of a project's settings: for the bed's note. */
export class Account {
  readonly #kept = new Set<string>();
  readonly #notKept = new Set<string>();

  keep(what: string): void {
    this.#kept.add(what);
  }

  drop(what: string): void {
    this.#notKept.add(what);
  }

  /** Keeps those of the settings that the slicer takes from here. */
  handOn(settings: Settings): Settings {
    const taken: Settings = {};
    for (const [key, value] of Object.entries(settings)) {
      const name = HANDED_ON[key];
      if (name) taken[key] = value;
      if (name) this.keep(name);
      else if (!OWN.has(key)) this.drop(key.replaceAll("_", " "));
    }
    return taken;
  }

  toString(): string {
    const line = (what: string, list: Set<string>) =>
      list.size ? [`${what}: ${[...list].join("; ")}.`] : [];
    return [...line("Kept", this.#kept), ...line("Not kept", this.#notKept)].join("\n");
  }
}

function supportsIn(settings: Settings): Supports | undefined {
  if (settings.enable_support === undefined) return undefined;
  if (settings.enable_support !== "1") return Supports.OFF;
  // Such as "tree(auto)".
  const style = supportChoices.find(({ key }) => settings.support_type?.startsWith(key));
  return supportsOf(style?.key ?? "normal");
}

const listOf = (value: string | string[] | undefined) => [value ?? []].flat();

/** "#" and six digits, of eight that also tell how clear it is. */
const colorsOf = ({ settings }: Told) =>
  listOf(settings.filament_colour).map((color) => color.slice(0, 7).toUpperCase());

const colorCodeOf = (filament: string, color: string) =>
  lineOfPreset(filament)?.colors.find(([, one]) => one === color)?.[2];

/** How the beds of a project are sliced. */
export function bedSettings(project: Told, account: Account): SliceFields {
  const { settings } = project;
  const [color = ""] = colorsOf(project);
  const [preset = ""] = listOf(settings.filament_settings_id);
  const line = lineOfPreset(preset);
  const process = withoutPrinter(String(settings.print_settings_id ?? ""));
  const hasProcess = PROCESSES.some(({ name }) => name === process);
  const plateType = String(settings.curr_bed_type ?? "");
  const printer = String(settings.printer_model ?? "");
  for (const [what, has] of [
    [process && `process ${process}`, hasProcess],
    [preset && `filament ${withoutPrinter(preset)}`, line !== undefined],
    [plateType && `plate type ${plateType}`, PLATE_TYPES.includes(plateType)],
    [printer && `printer ${printer}`, MODELS.some(({ model }) => model === printer)],
  ] as const) {
    if (what && has) account.keep(what);
    else if (what) account.drop(what);
  }
  // What the person changed is told; all the rest is as the process has it.
  const changed = listOf(settings.different_settings_to_system)[0]?.split(";") ?? [];
  const own = Object.fromEntries(
    changed.filter(Boolean).map((key) => [key, String(listOf(settings[key])[0] ?? "")]),
  );
  const supports = supportsIn({ support_type: String(settings.support_type ?? ""), ...own });
  if (supports !== undefined) account.keep("supports");
  if (own.brim_type) account.keep("brim");
  if (color) account.keep("colors");
  return {
    model: MODELS.some(({ model }) => model === printer) ? printer : "",
    nozzle: Number(listOf(settings.nozzle_diameter)[0]) || 0.4,
    process: hasProcess ? process : "0.20mm Standard",
    filament: line ? presetName(line) : "Bambu PLA Basic",
    color,
    colorCode: colorCodeOf(preset, color),
    plateType: PLATE_TYPES.includes(plateType) ? plateType : "",
    supports,
    brim: own.brim_type === undefined ? undefined : own.brim_type !== "no_brim",
    overrides: account.handOn(own),
  };
}

/** What a part of a project has of its own, apart from its volumes. */
export function itemSettings(
  project: Told,
  { settings, filament, paint, pieces }: Omit<ProjectObject, "soup" | "volumes">,
  account: Account,
): ItemFields {
  const [usual = "", ...others] = colorsOf(project);
  const color = [usual, ...others][filament - 1] ?? usual;
  const presets = listOf(project.settings.filament_settings_id);
  const isPainted = paint.triangles.length + paint.blocked.length > 0;
  if (isPainted) account.keep("painted supports");
  if (pieces > 0) account.drop("supports painted on pieces of triangles");
  return {
    ...(color !== usual && {
      color,
      colorCode: colorCodeOf(presets[filament - 1] ?? "", color),
    }),
    supports: supportsIn(settings),
    supportPaint: isPainted ? paint : undefined,
    overrides: account.handOn(settings),
  };
}
