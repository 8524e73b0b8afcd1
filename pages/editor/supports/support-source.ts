/*
 * Decides which supports a plate is shown with and the words that say where they are from. While
 * the slice is current, its state comes first; otherwise the parts are asked whether they want
 * supports at all, then how the slicing stands. `slice` is set only when its geometry was read and
 * either holds supports or surely has none.
 */
import { holds } from "../../../geometry/held-triangles";
import { type Bed, type ReviewGeometry, SliceState } from "../../../protocol";
import { kindOf } from "../../../rules/support-kinds";
import { clockTime } from "../../data/formats";
import { type SliceFacts, sliceCurrent } from "../slicing/slice-facts.svelte";

/** The supports that a plate shows, and what is said of them. */
export interface SupportSource {
  /** The slicer's own, by the slice's id; without them they are estimated. */
  slice?: { key: string; geometry: ReviewGeometry };
  words: string;
  tip: string;
}

/** `settled` is whether all that was done to the bed is saved. */
export function sourceOf(
  bed: Bed,
  settled: boolean,
  facts: Pick<SliceFacts, "drawings" | "finished">,
): SupportSource {
  // `fromSlice` gives undefined when the slice cannot tell, so the parts are asked, and UNDRAWN is
  // left for a plate that does want supports.
  if (sliceCurrent(bed, settled)) return fromSlice(bed, facts) ?? none(bed) ?? UNDRAWN;
  const { stale, sliceState } = bed;
  const ofParts = none(bed);
  if (ofParts) return ofParts;
  // A failure counts only while the bed is unchanged since: stale and FAILED together give COMING.
  if (!stale && sliceState === SliceState.FAILED) return FAILED;
  return stale || sliceState === SliceState.SLICING || !settled ? COMING : ESTIMATE;
}

function fromSlice(
  { sliceId, summary }: Bed,
  { drawings, finished }: Pick<SliceFacts, "drawings" | "finished">,
): SupportSource | undefined {
  // A missing key means not read yet; a key that holds undefined means there is nothing to draw,
  // so `has` must come before `get`.
  if (!drawings.has(sliceId)) return READING;
  const geometry = drawings.get(sliceId);
  if (!geometry) return undefined;
  const slice = { key: sliceId, geometry };
  const at = finished.get(sliceId);
  const words = at ? `From the slice at ${clockTime(at)}` : "From the slice";
  if (geometry.supports.length > 0) {
    const tip = "The support toolpaths the slicer made for the bed as it is now.";
    return { slice, words, tip };
  }
  const { review } = summary ?? {};
  // An empty list alone proves nothing: the review must have read the supports and found none for
  // the items.
  if (!review?.supportsRead || review.itemSupports.length > 0) return undefined;
  const tip = "The slicer made no supports for the bed as it is now.";
  return { slice, words: `${words}: no supports`, tip };
}

/** Where no part asks for any. */
function none(bed: Bed): SupportSource | undefined {
  // `removed` is passed empty, so blocked triangles have no say here.
  const isAsked = bed.items.some((item) =>
    holds({ ...kindOf(item, bed), added: item.supportPaint?.triangles ?? [], removed: [] }),
  );
  return isAsked ? undefined : NONE;
}

const NONE = {
  words: "No supports on this plate",
  tip: "Supports are off for the bed and for every part on it, and none are painted.",
};
const READING = {
  words: "Estimate",
  tip: "The slice is ready: its supports are being read.",
};
const UNDRAWN = {
  words: "Estimate (the slice's supports are not drawn)",
  tip: "The slice has supports that are too many to draw, or was made before they were kept: this is quarn's estimate. Slice the bed again to see them.",
};
const FAILED = {
  words: "Estimate (the slice failed)",
  tip: "The slice could not be made, so there are no slicer supports to show: this is quarn's estimate, from the parts and the support angle.",
};
const COMING = {
  words: "Estimate (being sliced)",
  tip: "The bed changed since it was sliced and a new slice is coming: this is quarn's estimate, from the parts and the support angle. The slice's supports replace it when it is ready.",
};
const ESTIMATE = {
  words: "Estimate",
  tip: "Worked out from the parts and the support angle. The slice's supports replace it when the bed is sliced.",
};
