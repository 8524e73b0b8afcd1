/*
 * Turns the thumbnail hash of a finished slice into its blob address; without one there is no
 * picture.
 */
import { type Bed, SliceState } from "../../protocol";
import { blobUrl } from "../server/transport";

/** The picture of a bed's slice. */
export function pictureOf(bed: Bed | undefined): string | undefined {
  const thumbnail = bed?.sliceState === SliceState.READY && bed.summary?.thumbnailSha256;
  return thumbnail ? blobUrl(thumbnail) : undefined;
}
