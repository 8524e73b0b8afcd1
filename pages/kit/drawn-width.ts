import type { Attachment } from "svelte/attachments";

/**
 * Tells how wide a box is drawn, and again whenever that changes. A width that is asked for outright
 * has the whole page laid out there and then, which Svelte's own bindings do for each box.
 */
export const drawnWidth =
  (tell: (width: number) => void): Attachment =>
  (box) => {
    const observer = new ResizeObserver((changes) => {
      const [size] = changes.at(-1)?.borderBoxSize ?? [];
      if (size) tell(Math.round(size.inlineSize));
    });
    observer.observe(box, { box: "border-box" });
    return () => observer.disconnect();
  };
