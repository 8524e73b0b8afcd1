import { type ItemVolume, type Known, VolumeKind } from "../../../protocol";

/** How an extra shape of a part is told and drawn. */
interface VolumeLook {
  word: string;
  tone: "green" | "red" | "blue" | "gray";
  color: string;
  /** What the slicer does with it; empty for a kind not known here. */
  does: string;
}

const looks: Partial<Record<VolumeKind, VolumeLook>> = {
  [VolumeKind.SUPPORT_ENFORCER]: {
    word: "Support enforcer",
    tone: "green",
    color: "#34C759",
    does: "Supports are made inside it.",
  },
  [VolumeKind.SUPPORT_BLOCKER]: {
    word: "Support blocker",
    tone: "red",
    color: "#FF3B30",
    does: "No supports are made inside it.",
  },
  [VolumeKind.MODIFIER]: {
    word: "Modifier",
    tone: "blue",
    color: "#0A84FF",
    does: "The part prints inside it with the settings below.",
  },
  [VolumeKind.NEGATIVE]: {
    word: "Negative part",
    tone: "gray",
    color: "#8E8E93",
    does: "The part is cut away where it stands.",
  },
} satisfies Record<Known<VolumeKind>, VolumeLook>;

const SHAPE: VolumeLook = { word: "Shape", tone: "gray", color: "#8E8E93", does: "" };

export function lookOf(kind: VolumeKind): VolumeLook {
  return looks[kind] ?? SHAPE;
}

/** The slicer settings that hold inside a shape, a line for each. */
export function settingsOf({ settings }: Pick<ItemVolume, "settings">): string[] {
  return Object.entries(settings)
    .sort(([a], [b]) => a.localeCompare(b))
    .map(([key, value]) => `${key} ${value}`);
}
