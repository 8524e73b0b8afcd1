import { clamp } from "../scale";

// Where floating things stand, from plain numbers: boxes in the window, in pixels from its top left.

export type Box = { left: number; top: number; right: number; bottom: number };
export type Size = { width: number; height: number };
export type Point = { x: number; y: number };
/** `beside` leaves what stands under the element in sight: at its right, else its left, else above. */
export type TipSide = "bottom" | "right" | "top" | "beside";

/** The least distance between anything floating and the window's edges. */
const EDGE = 8;
const TIP_GAP = 6;
const REFUSAL_GAP = 8;
/** How near the refusal's arrow comes to the ends of its bubble. */
const ARROW_INSET = 14;
/** The height of a pointer, which a tooltip that follows it must clear. */
const POINTER_HEIGHT = 18;

const middle = (from: number, to: number) => (from + to) / 2;

/** What was pressed under the pointer reaches about as far up and down as the pointer is high. */
export function pressedBox({ x, y }: Point): Box {
  return { left: x, top: y - POINTER_HEIGHT, right: x, bottom: y + POINTER_HEIGHT };
}

export function pointerBox({ x, y }: Point): Box {
  return { left: x, top: y, right: x, bottom: y + POINTER_HEIGHT };
}

export function placeTip(
  anchor: Box,
  tip: Size,
  page: Size,
  side: TipSide = "bottom",
): { left: number; top: number } {
  const [lowest, rightmost] = [page.height - tip.height - EDGE, page.width - tip.width - EDGE];
  let left = middle(anchor.left, anchor.right) - tip.width / 2;
  let top = anchor.bottom + TIP_GAP;
  const above = anchor.top - TIP_GAP - tip.height;
  const aside = placeAside(anchor, tip.width, rightmost, side);
  if (aside !== undefined) {
    left = aside;
    top = middle(anchor.top, anchor.bottom) - tip.height / 2;
  } else if ((side === "top" || side === "beside" || top > lowest) && above >= EDGE) {
    top = above;
  }
  return {
    left: Math.round(clamp(left, EDGE, rightmost)),
    top: Math.round(clamp(top, EDGE, lowest)),
  };
}

/** The left edge of a tooltip that stands at a side of its element, where there is room for it. */
function placeAside(anchor: Box, width: number, rightmost: number, side: TipSide) {
  const [after, before] = [anchor.right + TIP_GAP, anchor.left - TIP_GAP - width];
  if ((side === "right" || side === "beside") && after <= rightmost) return after;
  return side === "beside" && before >= EDGE ? before : undefined;
}

/** `arrow` is the distance of the arrow's middle from the bubble's left edge. */
export function placeRefusal(
  anchor: Box,
  bubble: Size,
  window: Size,
): { left: number; top: number; below: boolean; arrow: number } {
  const centre = middle(anchor.left, anchor.right);
  const left = clamp(centre - bubble.width / 2, EDGE, window.width - bubble.width - EDGE);
  const lowest = window.height - bubble.height - EDGE;
  const above = anchor.top - REFUSAL_GAP - bubble.height;
  const below = anchor.bottom + REFUSAL_GAP <= lowest || above < EDGE;
  return {
    left,
    top: below ? Math.min(anchor.bottom + REFUSAL_GAP, lowest) : above,
    below,
    arrow: clamp(centre - left, ARROW_INSET, bubble.width - ARROW_INSET),
  };
}

/** The edge of its button that a menu stands on: the right one where it would leave the window. */
export function menuSide(buttonLeft: number, menuWidth: number, windowWidth: number) {
  return buttonLeft + menuWidth > windowWidth ? "right" : "left";
}

const PANEL_GAP = 4;
const PANEL_WIDTH = { least: 340, most: 440 };
const PANEL_HEIGHT = { least: 120, most: 380 };
/** With less room than this below its button, a search panel opens upwards if there is more. */
const ENOUGH_BELOW = 260;

/** A search panel hangs from its `top`, or stands on its `bottom`, measured from the window's. */
type PanelPlace = {
  left: number;
  width: number;
  maxHeight: number;
  top?: number;
  bottom?: number;
};

export function placePanel(button: Box, window: Size): PanelPlace {
  const below = window.height - button.bottom - PANEL_GAP - EDGE;
  const above = button.top - PANEL_GAP - EDGE;
  const up = below < ENOUGH_BELOW && above > below;
  const width = Math.min(
    clamp(button.right - button.left, PANEL_WIDTH.least, PANEL_WIDTH.most),
    window.width - 2 * EDGE,
  );
  return {
    left: clamp(button.left, EDGE, window.width - width - EDGE),
    width,
    maxHeight: clamp(up ? above : below, PANEL_HEIGHT.least, PANEL_HEIGHT.most),
    ...(up
      ? { bottom: window.height - button.top + PANEL_GAP }
      : { top: button.bottom + PANEL_GAP }),
  };
}

/** How far a list is scrolled so that one of its rows can be seen. */
export function revealRow(
  row: { top: number; height: number },
  list: { scrollTop: number; height: number; content: number },
  end: "first" | "last" | undefined,
): number {
  if (end === "first") return 0;
  if (end === "last") return list.content - list.height;
  if (row.top < list.scrollTop) return row.top;
  return Math.max(list.scrollTop, row.top + row.height - list.height);
}

/** The same when the list opens: the row in the middle, unless it is seen from the top. */
export function centreRow(row: { top: number; height: number }, listHeight: number): number {
  if (row.top + row.height <= listHeight) return 0;
  return row.top + row.height / 2 - listHeight / 2;
}
