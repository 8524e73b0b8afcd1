/*
 * Turns the brim settings of a plate into the entries of a choice, and a picked entry back into a
 * change of settings. The entry for the defaults stands for a `brim` that is undefined, both when
 * the present value is read and when a new one is set. The same wording of the defaults goes into
 * that entry's label and into the explanation.
 */
import type { MaterialDefault, SliceSettings } from "../../../protocol";
import { brimOf, brimOptions, brimValue, brimWords } from "../../data/brim";
import type { SettingsChoice } from "../../editor/edits/settings-choice";

/** What of the print defaults applies to a plate. */
export type BrimDefault = Pick<MaterialDefault, "material" | "brim" | "brimFromMm">;

/** The value of the choice that leaves the brim to the defaults. */
const DEFAULT = "";

/**
 * Empty without defaults and also when their brim is off or unset; both callers then speak of the
 * preset instead.
 */
const wordsOf = (defaults: BrimDefault | undefined) =>
  defaults?.brim ? brimWords(true, defaults.brimFromMm).toLowerCase() : "";

export function brimChoices(
  { brim, brimFromMm }: SliceSettings,
  defaults: BrimDefault | undefined,
): { value: string; label: string }[] {
  const words = wordsOf(defaults);
  const whose = defaults?.material ? `${defaults.material}'s default` : "The default";
  const label = words ? `${whose} (${words})` : "The preset's";
  // The plate's own length is passed on so that an unusual one, such as 120 mm, has an entry too.
  return [{ value: DEFAULT, label }, ...brimOptions(brim ? brimFromMm : 0)];
}

/**
 * Compared with undefined because false is a choice of its own: off, whatever the defaults say.
 */
export const brimChosen = ({ brim, brimFromMm }: SliceSettings): string =>
  brim === undefined ? DEFAULT : brimValue(brim, brimFromMm);

export const brimChoice = (value: string): SettingsChoice =>
  value === DEFAULT ? { brim: undefined, brimFromMm: 0 } : brimOf(value);

export function brimInfo(defaults: BrimDefault | undefined): string {
  const words = wordsOf(defaults) || "the preset's";
  const material = defaults?.material;
  return [
    "A brim is a ring round a part's first layer that keeps its corners down; a small part needs none, a long one lifts at its ends without one.",
    material
      ? `${material}'s default is ${words}, set in Settings, Print defaults.`
      : `With no material, the default is ${words}.`,
    "Any other choice is this bed's alone.",
  ].join(" ");
}
