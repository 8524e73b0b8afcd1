/*
 * Turns the settings a print was sliced with into short texts, one function per setting, with a
 * fixed text for settings left unset.
 */
import type { SliceSettings } from "../../protocol";
import { supportChoice } from "../../rules/support-kinds";
import { brimWords } from "../data/brim";

const PRESET = "As the preset says";

/** What a slice was made with, in words. */
export const sliceWords = {
  plateType: ({ plateType }: SliceSettings) => plateType || "The printer’s own",
  supports: ({ supports }: SliceSettings) => supportChoice(supports)?.label ?? PRESET,
  // Zero counts as unset: 15 gives "15%", 0 the preset's text.
  infill: ({ infillPercent }: SliceSettings) => (infillPercent ? `${infillPercent}%` : PRESET),
  walls: ({ walls }: SliceSettings) => (walls ? String(walls) : PRESET),
  brim: ({ brim, brimFromMm }: SliceSettings) =>
    brim === undefined ? PRESET : brimWords(brim, brimFromMm),
};
