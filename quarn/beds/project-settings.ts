/*
 * Turns the settings read from a project into fields for a bed and its parts, and tells a shared
 * `Account` what was kept and what was not. `importProject` calls `bedSettings` once for a plate,
 * then `itemSettings` for each copy on it with that result, so that colour and supports of a part
 * are stated only where they differ from the bed's. The account collects in sets, so several
 * copies of one object add no repeated lines.
 */
import type { MessageInitShape } from "@bufbuild/protobuf";
import { type BedItemSchema, type SliceSettingsSchema, Supports, VolumeKind } from "../../protocol";
import { supportChoices, supportsOf } from "../../rules/support-kinds";
import type { ReadObject, ReadPlate } from "../library/file-reader";
import { newId } from "../library/library";
import type { ProjectSettings } from "../mesh/three-mf-settings";
import { PLATE_TYPES } from "../slicer/catalog";
import { USUAL_NOZZLE } from "../slicer/presets";
import type { Account } from "./project-account";
import { colorCodeOf, filamentAt } from "./project-filaments";
import { processIn } from "./project-process";

/**
 * An init shape may also be a finished message, which has `$typeName`; without that half, the
 * fields can be spread and read as a plain object.
 */
type Fields<T> = Exclude<T, { $typeName: string }>;
type SliceFields = Fields<MessageInitShape<typeof SliceSettingsSchema>>;
type ItemFields = Fields<MessageInitShape<typeof BedItemSchema>>;

const VOLUMES: Record<string, { kind: VolumeKind; words: string }> = {
  negative_part: { kind: VolumeKind.NEGATIVE, words: "negative parts" },
  modifier_part: { kind: VolumeKind.MODIFIER, words: "modifiers" },
  support_blocker: { kind: VolumeKind.SUPPORT_BLOCKER, words: "support blockers" },
  support_enforcer: { kind: VolumeKind.SUPPORT_ENFORCER, words: "support enforcers" },
};

const USUAL_BRIM = "auto_brim";
/**
 * For "auto_brim" the lookup gives undefined, so the bed's brim stays unset and `plateOf` takes
 * the material's default.
 */
const BRIMS: Record<string, boolean> = { no_brim: false, outer_only: true, outer_and_inner: true };

/** How what has these settings is held up; `isManual` where that is only as painted, or in an enforcer. */
function supportsIn({ enable_support, support_type }: ProjectSettings) {
  if (enable_support === undefined) return { supports: Supports.UNSPECIFIED, isManual: false };
  if (enable_support !== "1") return { supports: Supports.OFF, isManual: false };
  // Such as "tree(manual)".
  const type = String(support_type ?? "");
  // Matched by its beginning, as "(manual)" may follow; a type that begins with none of the keys
  // counts as normal.
  const style = supportChoices.find(({ key }) => type.startsWith(key))?.key ?? "normal";
  return { supports: supportsOf(style), isManual: type.includes("(manual)") };
}

/** How a plate of a project is sliced, and what in. */
export function bedSettings(
  settings: ProjectSettings,
  { copies, settings: own }: ReadPlate,
  account: Account,
): SliceFields {
  const process = processIn(settings, account);
  const objects = new Set(copies.map(({ object }) => object));
  // A bed has one filament: the first of the first copy's object. An empty plate takes the
  // project's filament 1.
  const { preset, color } = filamentAt(settings, copies[0]?.object.filaments[0] ?? 1);
  let hasColors = color !== "";
  for (const { name: part, filaments } of objects) {
    const all = filaments.map((number) => filamentAt(settings, number));
    for (const { name, isChanged, ...one } of all) {
      if (one.preset !== preset) account.drop(`filament ${name} on ${part}`);
      else if (name && name !== preset) account.drop(`filament ${name}: ${preset} instead`);
      else if (name) account.keep(`filament ${name}`);
      if (name === preset && isChanged) account.drop(`the changes to filament ${name}`);
    }
    // Parts of one colour each may differ from one another, since `itemSettings` gives a part its
    // own colour. Two colours within one part cannot be told that way.
    if (new Set(all.map((one) => one.color)).size < 2) continue;
    account.drop(`more than one color on ${part}`);
    hasColors = false;
  }
  if (hasColors) account.keep("colors");

  // The plate's own type wins over the project's.
  const { bed_type: told = String(settings.curr_bed_type ?? ""), ...others } = own;
  account.handOn(others, process.nozzle);
  const plateType = PLATE_TYPES.includes(told) ? told : "";
  if (plateType) account.keep(`plate type ${told}`);
  else if (told) account.drop(`plate type ${told}`);
  const { supports, isManual } = supportsIn(settings);
  // Counts on the enum having UNSPECIFIED and OFF below the real kinds. Manual supports are told
  // by `itemSettings`, which knows the paint.
  if (supports > Supports.OFF && !isManual) account.keep("supports");
  const { brim_type: type = USUAL_BRIM } = settings;
  const brim = BRIMS[String(type)];
  if (brim !== undefined) account.keep(brim ? "brim" : "no brim");
  else if (type !== USUAL_BRIM) account.drop("brim type");
  return {
    ...process,
    ...{ filament: preset, color, colorCode: colorCodeOf(preset, color), plateType },
    supports,
    brim,
  };
}

/** What a part of a project has of its own on a bed with these settings. */
export function itemSettings(
  settings: ProjectSettings,
  { name, filaments, paint, lost, volumes, ...object }: ReadObject,
  bed: SliceFields,
  account: Account,
): ItemFields {
  for (const what of lost) account.drop(what);
  const { color } = filamentAt(settings, filaments[0] ?? 1);
  // Supports and brim are taken out because `handOn` would list them as not kept.
  const { enable_support: _, support_type: __, brim_type: brim, ...own } = object.settings;
  if (brim && brim !== settings.brim_type) account.drop(`brim type on ${name}`);

  // The object's settings win key by key: one that has only a support type still takes
  // `enable_support` from the project.
  const { supports, isManual } = supportsIn({ ...settings, ...object.settings });
  const isOff = supports === Supports.OFF;
  const isHeld = paint.triangles.length > 0 && !isOff;
  if (paint.triangles.length > 0 && isOff)
    account.drop(`painted supports on ${name}: its supports are off`);
  const isBlocked = paint.blocked.length > 0;
  if (isHeld) account.keep(isManual ? "supports only where painted" : "painted supports");
  if (isBlocked) account.keep("faces painted to have no supports");
  // What has no paint would have them everywhere.
  const kind = isManual && !isHeld ? Supports.OFF : supports;
  // On a bed with tree supports, a part with the same gets UNSPECIFIED; if they are manual and it
  // has no paint, it gets OFF.
  return {
    ...(color !== bed.color && { color, colorCode: colorCodeOf(bed.filament ?? "", color) }),
    supports: kind === bed.supports ? Supports.UNSPECIFIED : kind,
    supportsOnlyMarked: isManual && isHeld,
    ...((isHeld || isBlocked) && {
      supportPaint: { ...paint, triangles: isOff ? [] : paint.triangles },
    }),
    overrides: account.handOn(own, bed.nozzle ?? USUAL_NOZZLE, name),
    volumes: volumes.flatMap(({ kind: told, ...volume }) => {
      const { kind = VolumeKind.UNSPECIFIED, words = "volumes" } = VOLUMES[told] ?? {};
      // The empty list makes `flatMap` leave this volume out.
      if (kind === VolumeKind.SUPPORT_ENFORCER && isOff) {
        account.drop(`${words} on ${name}: its supports are off`);
        return [];
      }
      account.keep(words);
      // A new id on each call, as copies of an object share the volumes that were read.
      return { ...volume, id: newId(), kind };
    }),
  };
}
