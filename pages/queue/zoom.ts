import type { Attachment } from "svelte/attachments";
import { type Bed, SliceState } from "../../protocol";
import { blobUrl } from "../server/transport";

/** The most pixels a side of the enlarged picture takes. */
const LARGEST = 380;
const MARGIN = 12;

/** An enlarged picture, and where its thumbnail stands in the window. */
export interface Zoom {
  src: string;
  rect: Pick<DOMRect, "left" | "right" | "top" | "bottom">;
}

/** Shows a picture enlarged, or none. */
export type OnZoom = (zoom?: Zoom) => void;

/** The picture of a bed's slice. */
export function pictureOf(bed: Bed | undefined): string | undefined {
  const thumbnail = bed?.sliceState === SliceState.READY && bed.summary?.thumbnailSha256;
  return thumbnail ? blobUrl(thumbnail) : undefined;
}

/** Enlarges an element's picture while the pointer is on it. */
export function zooms(src: string | undefined, onzoom: OnZoom): Attachment {
  return (element) => {
    if (!src) return;
    let shown = false;
    const show = () => {
      shown = true;
      onzoom({ src, rect: element.getBoundingClientRect() });
    };
    const hide = () => {
      if (shown) onzoom();
      shown = false;
    };
    element.addEventListener("pointerenter", show);
    element.addEventListener("pointerleave", hide);
    return () => {
      element.removeEventListener("pointerenter", show);
      element.removeEventListener("pointerleave", hide);
      hide();
    };
  };
}

/** The square beside a thumbnail in which its picture is enlarged. */
export function zoomBox({ left, right, top, bottom }: Zoom["rect"], width: number, height: number) {
  const side = Math.min(LARGEST, width - 2 * MARGIN, height - 2 * MARGIN);
  const beside = right + MARGIN;
  const fits = beside + side + MARGIN <= width;
  const middle = (top + bottom) / 2;
  return {
    side,
    left: fits ? beside : Math.max(MARGIN, left - MARGIN - side),
    top: Math.min(Math.max(MARGIN, middle - side / 2), height - side - MARGIN),
  };
}
