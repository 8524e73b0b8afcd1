import type { ManifoldToplevel } from "manifold-3d";
import type { Bed } from "../../protocol";
import { type Soup, sizeOf } from "../mesh/soup";
import { solidOf, soupOf } from "../mesh/workshop";

/** In mm. */
export const BRIM = 5;
const FIRST_LAYER = 0.2;

/** The ring that holds a part on the plate, if it is to have one. */
export function brimAround(tools: ManifoldToplevel, { settings, defaults }: Bed, soup: Soup): Soup {
  const from = (settings?.brim ? settings.brimFromMm : defaults?.brimFromMm) || 0;
  const { x, y } = sizeOf(soup);
  const solid =
    (settings?.brim ?? defaults?.brim) && Math.max(x, y) >= from && solidOf(tools, soup);
  if (!solid) return new Float32Array();
  const foot = solid.slice(FIRST_LAYER / 2);
  const isOuter = (contour: [number, number][]) =>
    contour.reduce((sum, [ax, ay], i) => {
      const [bx, by] = contour[(i + 1) % contour.length] as [number, number];
      return sum + ax * by - bx * ay;
    }, 0) > 0;
  // There is none in a part's holes.
  const closed = tools.CrossSection.nonZero(foot.toPolygons().filter(isOuter));
  return soupOf(closed.offset(BRIM).subtract(closed).extrude(FIRST_LAYER));
}
