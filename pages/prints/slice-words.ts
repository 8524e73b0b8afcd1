import { type SliceSettings, Supports } from "../../protocol";
import { brimWords } from "../data/brim";

const PRESET = "As the preset says";

const SUPPORTS: Record<Supports, string> = {
  [Supports.UNSPECIFIED]: PRESET,
  [Supports.OFF]: "None",
  [Supports.NORMAL]: "Normal",
  [Supports.TREE]: "Tree",
};

/** What a slice was made with, in words. */
export const sliceWords = {
  plateType: ({ plateType }: SliceSettings) => plateType || "The printer’s own",
  supports: ({ supports }: SliceSettings) => SUPPORTS[supports] ?? PRESET,
  infill: ({ infillPercent }: SliceSettings) => (infillPercent ? `${infillPercent}%` : PRESET),
  walls: ({ walls }: SliceSettings) => (walls ? String(walls) : PRESET),
  brim: ({ brim, brimFromMm }: SliceSettings) =>
    brim === undefined ? PRESET : brimWords(brim, brimFromMm),
};
