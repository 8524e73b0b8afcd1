import type { Attachment } from "svelte/attachments";
import { drawnWidth } from "../../kit/drawn-width";

/**
 * Tells how wide a text is drawn: at first, whenever its words change, and when a picture that was
 * hidden, where nothing has a width, is shown.
 */
export const textWidth =
  (tell: (width: number) => void): Attachment<SVGTextElement> =>
  (text) =>
    drawnWidth(() => {
      const width = text.getComputedTextLength();
      if (width > 0) tell(width);
    })(text);

/** How wide a text is about, until it is drawn. */
export const likelyWidth = (text: string, size: number) => 0.56 * size * text.length;
