import { create } from "@bufbuild/protobuf";
import {
  type Bed,
  type BedItem,
  type Catalog,
  PlacementSchema,
  type Rotation,
  SupportPaintSchema,
  Supports,
  VolumeKind,
} from "../../../protocol";
import { supportKey } from "../../../rules/support-kinds";
import { having } from "../document/having";
import { filamentIn, moveColor } from "./line-colors";

// What can be done to the parts of plates. Each gives plates in which only what it did is different.

/** Where a part goes. */
export interface PartMove {
  /** Its plate then; empty for the one that it is on. */
  bed: string;
  /** In mm on the plate. */
  x: number;
  y: number;
  /** In degrees. */
  yaw: number;
  /** None to leave it lying as it does. */
  rotation?: Rotation;
}

/** Fields of a part to set, and what to change in those that hold several things. */
export interface PartPatch
  extends Partial<Omit<BedItem, "$typeName" | "$unknown" | "id" | "overrides">> {
  /** Slicer settings to add to the part's own. */
  overrides?: Record<string, string>;
  removeOverrides?: string[];
  removeVolumes?: string[];
  clearSupportPaint?: boolean;
}

/** Triangles that a person painted. */
export interface Painted {
  /** To have supports. */
  added: number[];
  /** To have none. */
  removed: number[];
}

/** The plates with each part as `change` gives it; a part for which it gives none comes off. */
export function withParts(
  plates: Bed[],
  change: (item: BedItem, plate: Bed) => BedItem | undefined,
): Bed[] {
  return plates.map((plate) => ({
    ...plate,
    items: plate.items.flatMap((item) => change(item, plate) ?? []),
  }));
}

export function moved(
  plates: Bed[],
  moves: ReadonlyMap<string, PartMove>,
  catalog: Catalog | undefined,
): Bed[] {
  const byId = new Map(plates.map((plate) => [plate.id, plate]));
  const coming = new Map<string, BedItem[]>();
  const left = withParts(plates, (item, from) => {
    const move = moves.get(item.id);
    if (!move) return item;
    const to = byId.get(move.bed || from.id);
    // Where others deleted its plate meanwhile, it stays where it is.
    if (!to) return item;
    const placement = create(PlacementSchema, { x: move.x, y: move.y, yawDegrees: move.yaw });
    const placed = { ...item, placement, ...(move.rotation && { rotation: move.rotation }) };
    if (to === from) return placed;
    const list = coming.get(to.id) ?? [];
    coming.set(to.id, [...list, recolored(placed, from, to, catalog)]);
    return undefined;
  });
  return left.map((plate) => {
    const more = coming.get(plate.id);
    return more ? { ...plate, items: [...plate.items, ...more] } : plate;
  });
}

/** The part as it prints on a plate of another filament. */
function recolored(item: BedItem, from: Bed, to: Bed, catalog: Catalog | undefined): BedItem {
  const line = filamentIn(to.settings);
  if (!item.color || line === filamentIn(from.settings)) return item;
  return { ...item, ...moveColor(catalog, line, item.color, item.colorCode) };
}

export function patched(item: BedItem, patch: PartPatch, on: Bed): BedItem {
  const { overrides, removeOverrides = [], removeVolumes = [], clearSupportPaint, ...own } = patch;
  const result = having(item, clearSupportPaint ? { ...unpainted(item, on), ...own } : own);
  if (removeVolumes.length > 0)
    result.volumes = item.volumes.filter(({ id }) => !removeVolumes.includes(id));
  const kept = Object.entries(item.overrides).filter(([key]) => !removeOverrides.includes(key));
  result.overrides = { ...Object.fromEntries(kept), ...overrides };
  return result;
}

export const painted = (item: BedItem, paint: Painted, on: Bed): BedItem =>
  having(item, paintOn(item, paint, on));

/** What was painted by other means stays until triangles are painted to have supports. */
export function paintOn(item: BedItem, { added, removed }: Painted, on: Bed): Partial<BedItem> {
  const { faces = [], belowMm = 0 } = added.length > 0 ? {} : (item.supportPaint ?? {});
  const isPainted = added.length + removed.length + faces.length > 0 || belowMm !== 0;
  const paint = { triangles: added, blocked: removed, faces, belowMm };
  return isPainted ? { supportPaint: create(SupportPaintSchema, paint) } : unpainted(item, on);
}

/**
 * Takes all paint off a part. Where supports stood only there, it has none then, or they came everywhere:
 * as its bed has them, while that has none either.
 */
function unpainted(
  { supportPaint, supportsOnlyMarked, volumes }: BedItem,
  { settings }: Bed,
): Partial<BedItem> {
  const isHeldElsewhere = volumes.some(({ kind }) => kind === VolumeKind.SUPPORT_ENFORCER);
  const had = supportPaint && supportsOnlyMarked && !isHeldElsewhere;
  const isBare = supportKey(settings?.supports ?? Supports.UNSPECIFIED) === "off";
  const supports = isBare ? Supports.UNSPECIFIED : Supports.OFF;
  return { supportPaint: undefined, ...(had && { supports, supportsOnlyMarked: false }) };
}
