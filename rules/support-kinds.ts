import type { SupportStyle, SupportWant } from "../geometry/held-triangles";
import { THRESHOLD } from "../geometry/overhangs";
import { type Bed, type BedItem, type Catalog, type CatalogModel, Supports } from "../protocol";
import { withoutModel } from "./preset-names";

/** The slicer setting that holds the support angle of a bed or a part. */
export const ANGLE = "support_threshold_angle";

interface SupportChoice {
  key: "off" | SupportStyle;
  label: string;
  icon: string;
}

/** What a person can choose between. Menus, words and estimates follow from this. */
const CHOICES = {
  [Supports.OFF]: { key: "off", label: "None", icon: "supports.none" },
  [Supports.NORMAL]: { key: "normal", label: "Normal", icon: "supports" },
  [Supports.TREE]: { key: "tree", label: "Tree", icon: "supports.tree" },
} as const satisfies Record<Exclude<Supports, Supports.UNSPECIFIED>, SupportChoice>;

export const supportChoices = Object.values(CHOICES);

export type SupportKey = (typeof supportChoices)[number]["key"];

/** None where nothing was chosen. */
export const supportChoice = (supports: Supports) =>
  supports === Supports.UNSPECIFIED ? undefined : CHOICES[supports];

export const supportKey = (supports: Supports): SupportKey => supportChoice(supports)?.key ?? "off";

export function supportsOf(key: string): Supports {
  const found = Object.entries(CHOICES).find(([, choice]) => choice.key === key);
  return found ? Number(found[0]) : Supports.OFF;
}

type SupportKind = Pick<SupportWant, "automatic" | "style" | "faces" | "below">;

/** What supports a part gets on its bed, apart from the triangles painted. */
export function kindOf(
  { supports, supportsOnlyMarked, supportPaint }: BedItem,
  { settings }: Bed,
): SupportKind {
  const key = supportKey(supports || (settings?.supports ?? Supports.UNSPECIFIED));
  return {
    automatic: key !== "off" && !(supportsOnlyMarked && supportPaint),
    // Where only some are painted.
    style: key === "off" ? "normal" : key,
    faces: (supportPaint?.faces.length ?? 0) > 0,
    below: supportPaint?.belowMm ?? 0,
  };
}

/** The support angle among these settings, where it is one. */
export function angleIn(overrides: Record<string, string>): number | undefined {
  const angle = Number(overrides[ANGLE] || Number.NaN);
  return angle >= 1 && angle <= 90 ? angle : undefined;
}

/** The angle of a process: the one that a slice was made with, else the one named. */
export function presetAngle(
  models: readonly CatalogModel[],
  named: string,
  sliced: string,
): number {
  const processes = models.flatMap((model) => model.processes);
  const process =
    processes.find(({ name }) => sliced && name === sliced) ??
    processes.find(({ name }) => named && (name === named || withoutModel(name) === named));
  return process?.supportThresholdAngle || THRESHOLD;
}

/** The printer models that may print a bed. */
function modelsOf(catalog: Catalog | undefined, { settings }: Bed): CatalogModel[] {
  const models = catalog?.models ?? [];
  return settings?.model ? models.filter(({ model }) => model === settings.model) : models;
}

/** The support angle of a bed, or of a part on it. */
export function thresholdFor(catalog: Catalog | undefined, bed: Bed, item?: BedItem): number {
  const { settings, summary } = bed;
  return (
    (item && angleIn(item.overrides)) ??
    angleIn(settings?.overrides ?? {}) ??
    presetAngle(modelsOf(catalog, bed), settings?.process ?? "", summary?.process ?? "")
  );
}
