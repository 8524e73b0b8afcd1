import type { Attachment } from "svelte/attachments";

/**
 * Tells how wide a text is drawn: at first, whenever its words change, and when a picture that was
 * hidden, where nothing has a width, is shown.
 */
export const drawnWidth =
  (tell: (width: number) => void): Attachment<SVGTextElement> =>
  (text) => {
    const observer = new ResizeObserver(() => {
      const width = text.getComputedTextLength();
      if (width > 0) tell(width);
    });
    observer.observe(text);
    return () => observer.disconnect();
  };

/** How wide a text is about, until it is drawn. */
export const likelyWidth = (text: string, size: number) => 0.56 * size * text.length;
