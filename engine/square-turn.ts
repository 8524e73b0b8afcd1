import { bounds, type Outline, squareYaw, turned } from "../geometry/outline";

/** A turn has to make the box this much smaller to be worth it: a cog's hardly changes. */
const SMALLER = 0.97;

/** The degrees, to a thousandth, that set an outline square; 0 for what has no sides to speak of. */
export function squareTurn(outline: Outline): number {
  const degrees = Math.round(squareYaw(outline) * 1000) / 1000;
  return boxArea(turned(outline, degrees)) < SMALLER * boxArea(outline) ? degrees : 0;
}

function boxArea(outline: Outline): number {
  const { x0, y0, x1, y1 } = bounds(outline);
  return (x1 - x0) * (y1 - y0);
}
