import type { Bed, Catalog, CatalogModel, SliceSettings } from "../../../protocol";
import { withoutModel } from "../../../rules/preset-names";
import { having } from "../document/having";
import { colorFor, filamentIn, moveColor, NO_COLOR } from "./line-colors";
import { withParts } from "./part-edits";

/**
 * Slicing settings that a person chose, and nothing but those. A field that is there and undefined is
 * taken off; so is an entry of `overrides`, whose other entries stay as each plate has them.
 */
export interface SettingsChoice
  extends Partial<Omit<SliceSettings, "$typeName" | "$unknown" | "overrides">> {
  overrides?: Record<string, string | undefined>;
}

/** Slicer settings by the field that they say the same as: they would win over it, and go once it is chosen. */
const SAME_AS = {
  process: "layer_height",
  infillPercent: "sparse_infill_density",
  walls: "wall_loops",
} as const;

/** A plate with the settings chosen, its presets by the names that its own printer calls them. */
export function withChoice(plate: Bed, choice: SettingsChoice, catalog: Catalog | undefined): Bed {
  const was = plate.settings;
  if (!was) return plate;
  const { overrides, ...fields } = { ...choice, ...hanging(choice) };
  const settings = having<SliceSettings>(was, fields);
  const outdone = Object.entries(SAME_AS).flatMap(([field, key]) => (field in fields ? key : []));
  const gone = Object.fromEntries(outdone.map((key) => [key, undefined]));
  settings.overrides = merged(was.overrides, { ...gone, ...overrides });

  const model = catalog?.models.find((one) => one.model === settings.model);
  const named = (list: "processes" | "filaments", name: string) =>
    name && presetFor(settings.model, model?.[list], name);
  if (fields.process !== undefined) settings.process = named("processes", fields.process);
  if (fields.filament !== undefined) settings.filament = named("filaments", fields.filament);

  const line = filamentIn(settings);
  if (choice.color && choice.filament === undefined)
    Object.assign(settings, line ? colorFor(catalog, line, settings) : NO_COLOR);
  const now = { ...plate, settings };
  if (line === filamentIn(was)) return now;
  if (fields.color === undefined)
    Object.assign(settings, moveColor(catalog, line, was.color, was.colorCode));
  const [result = now] = withParts([now], (item) =>
    item.color ? { ...item, ...moveColor(catalog, line, item.color, item.colorCode) } : item,
  );
  return result;
}

/** What means nothing without the fields chosen, where the choice does not say it. */
function hanging(choice: SettingsChoice): SettingsChoice {
  const more: SettingsChoice = {};
  if (choice.filament) more.anyFilament = choice.anyFilament ?? false;
  if (choice.anyFilament) Object.assign(more, { filament: "", color: "", colorCode: "" });
  if (choice.color !== undefined) more.colorCode = choice.colorCode ?? "";
  if ("brim" in choice) more.brimFromMm = choice.brimFromMm ?? 0;
  return more;
}

function merged(own: Record<string, string>, chosen: Record<string, string | undefined>) {
  const entries = Object.entries({ ...own, ...chosen });
  return Object.fromEntries(
    entries.filter((entry): entry is [string, string] => entry[1] !== undefined),
  );
}

/** What the presets of a printer model call a preset; without a model its bare name. */
function presetFor(
  model: string,
  presets: CatalogModel["processes" | "filaments"] | undefined,
  name: string,
): string {
  if (!model) return withoutModel(name);
  return presets?.find((one) => withoutModel(one.name) === withoutModel(name))?.name ?? name;
}
