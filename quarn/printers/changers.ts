/*
 * Turns printer presets into kinds of plate changer and works out which settings count for a
 * printer that has one. An import runs from the uploaded bytes through presetFiles and presetIn to
 * putKind, which stores the kind and then renews the printers that use it. A printer holds a copy
 * of its kind's name and sort beside its own settings and stack counts. Both setChanger and
 * putKind pass through readied, so the flag that changerOf relies on follows a change on either
 * side.
 */
import { randomBytes } from "node:crypto";
import { create } from "@bufbuild/protobuf";
import {
  type ChangerKind,
  ChangerKindSchema,
  ChangerSort,
  PlateChangerSchema,
  type PresetSetting,
  PresetSettingSchema,
  type Printer,
} from "../../protocol";
import { unpack } from "../mesh/zip";
import type { Quarn } from "../quarn";
import { found, invalid, refusal } from "../refusals";
import { note } from "./log";

export const END_GCODE = "machine_end_gcode";
/**
 * Besides naming a setting, this key or the one above is enough for presetIn to accept a file that
 * does not state its type.
 */
export const KEEP_OUT = "bed_exclude_area";

/**
 * Counts for the upload as a whole, and is handed on to the unpacking of an archive.
 */
const LARGEST_PRESET = 32 * 1024 * 1024;
/** A printer's preset has a few hundred: each is kept, and sent along with its kind. */
const MOST_VALUES = 10_000;

const TOO_LARGE = "That file is too large for a preset";

/** What a preset says of itself, not of the printer. */
const ABOUT = new Set([
  "type",
  "name",
  "from",
  "inherits",
  "version",
  "setting_id",
  "instantiation",
  "is_custom_defined",
  "printer_settings_id",
  "printer_model",
  "printer_variant",
  "print_host",
  "default_print_profile",
  "default_filament_profile",
  "upward_compatible_machine",
]);

/**
 * The first match wins, so the narrower names come first: "A1 mini" also matches the plain A1, and
 * "X1E" the plain X1. Any other X1 is taken for an X1C.
 */
const MODELS: readonly (readonly [RegExp, string])[] = [
  [/A1 mini/i, "A1 mini"],
  [/A1/i, "A1"],
  [/P1P/i, "P1P"],
  [/P1S/i, "P1S"],
  [/X1E/i, "X1E"],
  [/X1/i, "X1C"],
  [/H2D/i, "H2D"],
];

/** The settings that count on a printer: its own over those of its changer's kind. */
function changerSettings(quarn: Quarn, { plateChanger }: Printer): PresetSetting[] {
  const kind = quarn.changerKinds.get(plateChanger?.kindId ?? "");
  const own = plateChanger?.settings ?? [];
  // A setting of the printer's own replaces the kind's whole list of values under that key; the
  // two lists are not merged.
  const others = (kind?.settings ?? []).filter(({ key }) => !own.some((one) => one.key === key));
  return [...others, ...own];
}

/** The corners that a printer's changer needs kept clear, as "XxY" in mm. */
export const keptClear = (quarn: Quarn, printer: Printer): string[] =>
  changerSettings(quarn, printer).find(({ key }) => key === KEEP_OUT)?.values ?? [];

/** It can be sliced for once it says how a print ends. */
function readied(quarn: Quarn, printer: Printer): Printer {
  const { plateChanger } = printer;
  if (!plateChanger) return printer;
  const kind = quarn.changerKinds.get(plateChanger.kindId);
  const end = changerSettings(quarn, printer).find(({ key }) => key === END_GCODE);
  // If the kind is no longer stored, the name and sort copied earlier stay.
  const { name = plateChanger.name, sort = plateChanger.sort } = kind ?? {};
  // Blank text does not count: the values " " and "" join to a single space, which trims to
  // nothing and leaves the changer not ready.
  const ready = Boolean(end?.values.join("").trim());
  return { ...printer, plateChanger: { ...plateChanger, name, sort, ready } };
}

/** The kind of changer whose routine ends what is sliced for a printer; empty for none. */
export const changerOf = ({ plateChanger }: Printer): string =>
  plateChanger?.ready ? plateChanger.kindId : "";

export function setChanger(
  quarn: Quarn,
  printerId: string,
  kindId: string,
  settings: PresetSetting[],
  by: string,
): void {
  const printer = found(quarn.printers.get(printerId), "the printer");
  if (!kindId) {
    quarn.printers.put({ ...printer, plateChanger: undefined });
    note(quarn, { printerId, kind: "plate", text: "has no plate changer any more", by });
    return;
  }
  const kind = found(quarn.changerKinds.get(kindId), "the kind of plate changer");
  if (kind.models.length && !kind.models.includes(printer.model))
    throw refusal(`${kind.name} does not fit the ${printer.model}`);
  // With the same kind, the stack counts survive a change of settings; another kind starts from an
  // empty changer.
  const same = printer.plateChanger?.kindId === kindId ? printer.plateChanger : undefined;
  const plateChanger = { ...(same ?? create(PlateChangerSchema)), kindId, settings };
  quarn.printers.put(readied(quarn, { ...printer, plateChanger }));
  const text = same ? `changed the settings of its ${kind.name}` : `has a ${kind.name} now`;
  note(quarn, { printerId, kind: "plate", text, by });
}

export function loadPlates(quarn: Quarn, printerId: string, plates: number, by: string): void {
  const printer = found(quarn.printers.get(printerId), "the printer");
  const { plateChanger } = printer;
  if (plateChanger?.sort !== ChangerSort.STACK)
    throw refusal(`${printer.name} has no stack of plates`);
  // 0 is allowed and stands for an empty stack.
  if (plates < 0 || plates > 200) throw invalid("A stack holds up to 200 plates");
  const loaded = { platesLoaded: plates, platesLeft: plates, askedToLoad: false };
  quarn.printers.put({ ...printer, plateChanger: { ...plateChanger, ...loaded } });
  note(quarn, { printerId, kind: "plate", text: `${plates} fresh plates in its stack`, by });
}

/** Changes a kind and every printer that has one of it. */
export function putKind(quarn: Quarn, kind: ChangerKind): ChangerKind {
  // Stored first, because readied looks the kind up in the table and would otherwise work with the
  // old settings.
  quarn.changerKinds.put(kind);
  for (const printer of quarn.printers.list())
    if (printer.plateChanger?.kindId === kind.id) quarn.printers.put(readied(quarn, printer));
  return kind;
}

interface Preset {
  name: string;
  models: string[];
  settings: PresetSetting[];
}

/**
 * Gives nothing for JSON that is broken or no printer preset, so other files in an archive are
 * passed over. Too many values throw instead and end the whole import.
 */
function presetIn(file: string, bytes: Uint8Array): Preset | undefined {
  let json: unknown;
  try {
    // JSON.parse refuses a leading byte order mark, so it is cut off first.
    json = JSON.parse(
      Buffer.from(bytes)
        .toString()
        .replace(/^\uFEFF/, ""),
    );
  } catch {
    return undefined;
  }
  if (!json || typeof json !== "object" || Array.isArray(json)) return undefined;
  const preset = json as Record<string, unknown>;
  if (preset.type !== "machine" && !(END_GCODE in preset) && !(KEEP_OUT in preset))
    return undefined;
  const { name, printer_model: printerModel, inherits } = preset;
  const about = `${printerModel ?? ""} ${inherits ?? ""}`;
  // Without a match the list of models stays empty, which setChanger takes as fitting every
  // printer.
  const model = MODELS.find(([pattern]) => pattern.test(about))?.[1];
  // A single string becomes a list of one, and "list" keeps the difference: "5" turns into ["5"]
  // with list false. Numbers, objects and other values are dropped.
  const settings = Object.entries(preset)
    .filter(
      ([key, value]) => !ABOUT.has(key) && (typeof value === "string" || Array.isArray(value)),
    )
    .map(([key, value]) =>
      create(PresetSettingSchema, {
        key,
        values: Array.isArray(value) ? value.map(String) : [String(value)],
        list: Array.isArray(value),
      }),
    );
  if (settings.reduce((sum, { values }) => sum + values.length, 0) > MOST_VALUES)
    throw invalid(TOO_LARGE);
  // For a preset without a name, "kits/stack.json" loses its folder and its ending and becomes
  // "stack".
  const title = typeof name === "string" && name ? name : file.replace(/^.*\/|\.\w+$/g, "");
  return { name: title, models: model ? [model] : [], settings };
}

/** A kit comes as one preset, or as an archive of several. */
function presetFiles(fileName: string, data: Uint8Array): Map<string, Uint8Array> {
  const isPreset = (name: string) => /\.json$/i.test(name);
  if (isPreset(fileName)) return new Map([[fileName, data]]);
  try {
    return unpack(data, isPreset, LARGEST_PRESET);
  } catch (error) {
    throw invalid(
      `${fileName} could not be read: ${error instanceof Error ? error.message : error}`,
    );
  }
}

/** Reads the preset files that kits come with; one for the kind named, else a kind for each. */
export function importKinds(
  quarn: Quarn,
  fileName: string,
  data: Uint8Array,
  kindId: string,
): ChangerKind[] {
  if (data.length > LARGEST_PRESET) throw invalid(TOO_LARGE);
  const presets = [...presetFiles(fileName, data)].flatMap(
    ([name, bytes]) => presetIn(name, bytes) ?? [],
  );
  const [first] = presets;
  if (!first) throw invalid("That file holds no printer preset");
  // Only the first preset counts here; the kind keeps its id, name, models and sort.
  if (kindId) {
    const kind = found(quarn.changerKinds.get(kindId), "the kind of plate changer");
    return [putKind(quarn, { ...kind, settings: first.settings, source: fileName })];
  }
  return presets.map(({ name, models, settings }) =>
    putKind(
      quarn,
      create(ChangerKindSchema, {
        id: randomBytes(6).toString("hex"),
        name,
        models,
        settings,
        source: fileName,
        sort: ChangerSort.STACK,
      }),
    ),
  );
}
