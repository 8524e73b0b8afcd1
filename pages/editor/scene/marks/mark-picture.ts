import { LINE_PITCH, lettersOf } from "../../../../geometry/letters";

export const MARK = 0xffa21a;
/** Of a mark that cannot be cut as it is. */
export const MARK_BAD = 0xff3b30;

/** So far the picture goes beyond the mark's box, for tails of letters, in heights of capitals. */
export const BORDER = 0.35;

/** The height of a capital, where the picture does not get too large with it. */
const CAP_PX = 72;
const MOST_PX = 2048;
const FONT = "Inter, system-ui, sans-serif";
/** Letters keep this share of the room that they were measured to take, so that none touch. */
const FILLED = 0.94;

function css(color: number): string {
  return `#${color.toString(16).padStart(6, "0")}`;
}

/** A mark's text in a box of w × h mm, with BORDER around it. */
export function paint(
  text: string,
  w: number,
  h: number,
  capHeight: number,
  color: number,
): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  const [across, up] = [w / capHeight + 2 * BORDER, h / capHeight + 2 * BORDER];
  const cap = Math.min(CAP_PX, MOST_PX / across, MOST_PX / up);
  canvas.width = Math.ceil(cap * across);
  canvas.height = Math.ceil(cap * up);
  const pen = canvas.getContext("2d");
  if (!pen) return canvas;
  // All that follows is in heights of capitals.
  pen.scale(canvas.width / across, canvas.height / up);
  pen.translate(BORDER, BORDER);
  // Measured large, as heights come in whole pixels.
  pen.font = `600 1000px ${FONT}`;
  pen.font = `600 ${1000 / pen.measureText("H").actualBoundingBoxAscent}px ${FONT}`;
  pen.fillStyle = css(color);
  // Reads on parts of every colour, its own too.
  pen.strokeStyle = "rgb(0 0 0 / 85%)";
  pen.lineWidth = 0.24;
  pen.lineJoin = "round";
  for (const [i, line] of text.split("\n").entries()) {
    for (const { letter, x, width } of lettersOf(line)) {
      const own = pen.measureText(letter).width;
      const squeezed = Math.min(1, (FILLED * width) / own);
      pen.save();
      pen.translate(x + (width - squeezed * own) / 2, 1 + i * LINE_PITCH);
      pen.scale(squeezed, 1);
      pen.strokeText(letter, 0, 0);
      pen.fillText(letter, 0, 0);
      pen.restore();
    }
  }
  return canvas;
}

/** The square at the corner by which a mark is sized. */
export function square(color: number): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.width = 32;
  canvas.height = 32;
  const pen = canvas.getContext("2d");
  if (!pen) return canvas;
  pen.fillStyle = css(color);
  pen.fillRect(0, 0, 32, 32);
  pen.fillStyle = "#ffffff";
  pen.fillRect(5, 5, 22, 22);
  return canvas;
}
