import type { Attachment } from "svelte/attachments";

/** The most pixels a side of the enlarged picture takes, where nothing else is said. */
const LARGEST = 380;
const MARGIN = 12;

/** An enlarged picture, and where its thumbnail stands in the window. */
export interface Zoom {
  src: string;
  rect: Pick<DOMRect, "left" | "right" | "top" | "bottom">;
}

/** Shows a picture enlarged, or none. */
export type OnZoom = (zoom?: Zoom) => void;

/** Enlarges an element's picture while the pointer rests on it, after so many milliseconds. */
export function zooms(src: string | undefined, onzoom: OnZoom, after = 0): Attachment {
  return (element) => {
    if (!src) return;
    let shown = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = () => {
      shown = true;
      onzoom({ src, rect: element.getBoundingClientRect() });
    };
    // Nobody asks about what came under the pointer by itself.
    const move = () => {
      timer ??= setTimeout(show, after);
    };
    const hide = () => {
      clearTimeout(timer);
      if (shown) onzoom();
      shown = false;
    };
    const leave = () => {
      hide();
      timer = undefined;
    };
    element.addEventListener("pointermove", move);
    element.addEventListener("pointerleave", leave);
    element.addEventListener("pointerdown", hide);
    return () => {
      element.removeEventListener("pointermove", move);
      element.removeEventListener("pointerleave", leave);
      element.removeEventListener("pointerdown", hide);
      hide();
    };
  };
}

/** The square beside a thumbnail in which its picture is enlarged. */
export function zoomBox(
  { left, right, top, bottom }: Zoom["rect"],
  width: number,
  height: number,
  largest = LARGEST,
) {
  const side = Math.min(largest, width - 2 * MARGIN, height - 2 * MARGIN);
  const beside = right + MARGIN;
  const fits = beside + side + MARGIN <= width;
  const middle = (top + bottom) / 2;
  return {
    side,
    left: fits ? beside : Math.max(MARGIN, left - MARGIN - side),
    top: Math.min(Math.max(MARGIN, middle - side / 2), height - side - MARGIN),
  };
}
