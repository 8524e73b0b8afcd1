import { type Bed, type BedItem, type FindingCells, Supports } from "../../../protocol";
import { kindOf } from "../../../rules/support-kinds";
import type { Edits } from "../../editor/edits/edits";
import { type PartPatch, paintOn } from "../../editor/edits/part-edits";
import { partOf } from "../../view3d/part-cache";
import { trianglesUnder } from "./triangles-under";

/** How an overhang is held up. */
export type Way = "none" | "normal" | "tree";

export const ways: { value: Way; label: string }[] = [
  { value: "none", label: "None" },
  { value: "normal", label: "Normal" },
  { value: "tree", label: "Tree" },
];

const MOVED = "The part has moved since it was sliced: wait until it is sliced again";

/**
 * Has overhangs of a part held up by painting supports under them, or takes that paint off. Gives the
 * triangles of each.
 */
export async function hold(
  edits: Edits,
  bed: Bed,
  item: BedItem,
  overhangs: readonly FindingCells[],
  way: Way,
): Promise<number[][]> {
  const mesh = await partOf(item.previewSha256);
  const under = overhangs.map((overhang) => trianglesUnder(mesh, item, overhang));
  const triangles = under.flat();
  if (triangles.length === 0 && way !== "none") throw new Error(MOVED);
  await edits.change([item.id], (now) => {
    if (now.previewSha256 !== item.previewSha256) throw new Error(MOVED);
    return holdUp(now, bed, triangles, way);
  });
  return under;
}

/** How the part holds up an overhang now. */
export function wayOf(item: BedItem | undefined, triangles: readonly number[] = []): Way {
  const painted = new Set(item?.supportPaint?.triangles);
  if (!triangles.some((triangle) => painted.has(triangle))) return "none";
  return item?.supports === Supports.TREE ? "tree" : "normal";
}

/** What holding up these triangles changes of a part. */
export function holdUp(item: BedItem, bed: Bed, triangles: readonly number[], way: Way): PartPatch {
  const added = new Set(item.supportPaint?.triangles);
  const removed = new Set(item.supportPaint?.blocked);
  for (const triangle of triangles) {
    if (way === "none") {
      added.delete(triangle);
    } else {
      added.add(triangle);
      removed.delete(triangle);
    }
  }
  const paint = paintOn(item, { added: ascending(added), removed: ascending(removed) });
  if (way === "none") return paint;
  const supports = way === "tree" ? Supports.TREE : Supports.NORMAL;
  // A part that had none gets supports there alone.
  const onlyThere = supports !== item.supports && !kindOf(item, bed).automatic;
  return { ...paint, supports, ...(onlyThere && { supportsOnlyMarked: true }) };
}

const ascending = (numbers: Set<number>) => [...numbers].sort((a, b) => a - b);
