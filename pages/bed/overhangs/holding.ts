import { type Bed, type BedItem, type FindingCells, VolumeKind } from "../../../protocol";
import {
  kindOf,
  type SupportKey,
  supportChoices,
  supportKey,
  supportsOf,
} from "../../../rules/support-kinds";
import type { Edits } from "../../editor/edits/edits";
import { type PartPatch, paintOn } from "../../editor/edits/part-edits";
import { partOf } from "../../view3d/part-cache";
import { trianglesUnder } from "./triangles-under";

/** How an overhang can be held up. */
export const ways = supportChoices.map(({ key, label }) => ({ value: key, label }));

const MOVED = "The part has moved since it was sliced: wait until it is sliced again";
/** Only faces of the part itself can be painted. */
const CUT =
  "It hangs where a negative part cuts and cannot be held up alone: choose supports for the whole part";

/**
 * Has overhangs of a part held up by painting supports under them, or takes that paint off. Gives the
 * triangles of each.
 */
export async function hold(
  edits: Edits,
  bed: Bed,
  item: BedItem,
  overhangs: readonly FindingCells[],
  way: SupportKey,
): Promise<number[][]> {
  const mesh = await partOf(item.previewSha256);
  const under = overhangs.map((overhang) => trianglesUnder(mesh, item, overhang));
  const triangles = under.flat();
  const isCut = item.volumes.some(({ kind }) => kind === VolumeKind.NEGATIVE);
  if (triangles.length === 0 && way !== "off") throw new Error(isCut ? CUT : MOVED);
  await edits.change([item.id], (now) => {
    if (now.previewSha256 !== item.previewSha256) throw new Error(MOVED);
    return holdUp(now, bed, triangles, way);
  });
  return under;
}

/** How the part holds up an overhang now. */
export function wayOf(item: BedItem | undefined, triangles: readonly number[] = []): SupportKey {
  const painted = new Set(item?.supportPaint?.triangles);
  if (!triangles.some((triangle) => painted.has(triangle))) return "off";
  const key = supportKey(item?.supports ?? 0);
  return key === "off" ? "normal" : key;
}

/** What holding up these triangles changes of a part. */
export function holdUp(
  item: BedItem,
  bed: Bed,
  triangles: readonly number[],
  way: SupportKey,
): PartPatch {
  const added = new Set(item.supportPaint?.triangles);
  const removed = new Set(item.supportPaint?.blocked);
  for (const triangle of triangles) {
    if (way === "off") {
      added.delete(triangle);
    } else {
      added.add(triangle);
      removed.delete(triangle);
    }
  }
  const paint = paintOn(item, { added: ascending(added), removed: ascending(removed) }, bed);
  if (way === "off") return paint;
  const supports = supportsOf(way);
  // A part that had none gets supports there alone.
  const onlyThere = supports !== item.supports && !kindOf(item, bed).automatic;
  return { ...paint, supports, ...(onlyThere && { supportsOnlyMarked: true }) };
}

const ascending = (numbers: Set<number>) => [...numbers].sort((a, b) => a - b);
