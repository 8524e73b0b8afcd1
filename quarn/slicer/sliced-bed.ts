/*
 * Slices a bed and records the result. sliceNow reads the shapes, has the "slice" job done through
 * apart, and stores the mesh, picture and review as blobs, so that what it returns holds their
 * hashes and not their bytes. sliceOf turns that result into a Slice message, and keepSlice then
 * writes both the message and the bed's new state.
 */
import { create } from "@bufbuild/protobuf";
import {
  type Bed,
  BedVariantSchema,
  type Slice,
  SliceSchema,
  SliceState,
  type SliceSummary,
  SliceSummarySchema,
} from "../../protocol";
import { roomsOf } from "../beds/plates";
import { unusedFilesOf } from "../keeping/unused-files";
import { shapesOn } from "../library/reading";
import type { Quarn } from "../quarn";
import { apart } from "../threads";
import { DEPTH } from "./cutting";
import { catalogOf } from "./presets";
import type { Outcome } from "./slice-bed";

export const variantOf = (summary: SliceSummary) =>
  create(BedVariantSchema, { model: summary.model, sliceState: SliceState.READY, summary });

/** What a slice comes to on each printer that it was made for. */
export const variantsIn = ({ summaries, unfit }: Pick<SlicedBed, "summaries" | "unfit">) => [
  ...summaries.map(variantOf),
  ...unfit.map((why) => create(BedVariantSchema, { ...why, sliceState: SliceState.FAILED })),
];

/** A slice as it is kept. */
export type SlicedBed = Pick<Outcome, "marks" | "places" | "warning" | "unfit"> & {
  /** For each of the printers that it was made for. */
  summaries: SliceSummary[];
};

/** Slices a bed and keeps the files; fails with a sentence when no printer can print it. */
export async function sliceNow(
  quarn: Quarn,
  bed: Bed,
  rooms = roomsOf(quarn, bed),
): Promise<SlicedBed> {
  const files = await shapesOn(quarn, bed.items);
  const order = { bed, catalog: catalogOf(quarn).value, rooms, files };
  // The three binaries are taken out here. What stays in told, such as marks and places, is
  // returned as it came.
  const { mesh, picture, review, summaries, ...told } = await apart("slice", order);
  const meshSha256 = await quarn.blobs.put(mesh);
  const thumbnailSha256 = await quarn.blobs.put(picture);
  const geometrySha256 = await quarn.blobs.put(review);
  unusedFilesOf(quarn).canMakeAgain([meshSha256, thumbnailSha256, geometrySha256]);
  return {
    ...told,
    summaries: summaries.map((init) => {
      // The printers share one mesh and one picture, so each summary gets the same hashes.
      const summary = create(SliceSummarySchema, { ...init, meshSha256, thumbnailSha256 });
      if (summary.review) summary.review.geometrySha256 = geometrySha256;
      return summary;
    }),
  };
}

export function sliceOf(
  id: string,
  { settings, items }: Bed,
  { summaries: [summary], warning, marks }: SlicedBed,
  times: { createdAt: bigint; finishedAt: bigint },
): Slice {
  // Items without a uid are left out of both lists below, which therefore run in the same order.
  const engraved = items.filter(({ uid }) => uid);
  return create(SliceSchema, {
    id,
    ...times,
    settings,
    summary,
    warning,
    objects: engraved.map(({ uid, registration }) => ({
      uid,
      partVersion: registration?.versionMark ?? "",
      partCodes: registration?.codeMark ?? "",
    })),
    instances: engraved.map(({ id, uid, revisionId, engraveDepth }) => {
      // The uid inside find is the mark's own flag and not the item's uid. An item without such a
      // mark gets no place, and so its mark stays undefined.
      const { face = "", place } = marks[id]?.find(({ uid }) => uid) ?? {};
      const mark = { face, capHeight: place?.CapHeight ?? 0, depth: engraveDepth || DEPTH };
      return { uid, revisionId, mark: place && mark };
    }),
  });
}

/** Puts a finished slice on its bed, with what it holds for each printer model. */
export function keepSlice(quarn: Quarn, bedId: string, slice: Slice, made: SlicedBed): void {
  // The bed is read afresh, and if it is gone, the slice is not written either.
  const now = quarn.beds.get(bedId);
  if (!now) return;
  const variants = variantsIn(made);
  quarn.slices.put(slice);
  // Places are matched to items by index, so the items must still be in the order in which they
  // were sliced. A placement that an item already has wins. Variants are kept only from two
  // upwards, failed printers counted; a single one is told by the summary alone.
  quarn.beds.put({
    ...now,
    items: now.items.map((item, i) => ({ ...item, placement: item.placement ?? made.places[i] })),
    stale: false,
    sliceState: SliceState.READY,
    sliceError: "",
    sliceId: slice.id,
    summary: made.summaries[0],
    variants: variants.length > 1 ? variants : [],
  });
}
