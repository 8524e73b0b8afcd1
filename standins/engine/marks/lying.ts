import type { MarkFrame, Vector as Record } from "../../../pages/editor/engine/records";
import { cross, sum, times, type Vector } from "../vectors";

/** A mark's box as it lies on a part, in mm. */
export interface Lying {
  /** The lower left corner. */
  origin: Vector;
  /** The way the text runs. */
  u: Vector;
  normal: Vector;
  w: number;
  h: number;
  capHeight: number;
}

export const vectorOf = ({ X, Y, Z }: Record): Vector => [X, Y, Z];

/** To a ten-thousandth. */
const rounded = (vector: Vector): Record => {
  const [X = 0, Y = 0, Z = 0] = vector.map((part) => Math.round(part * 1e4) / 1e4 + 0);
  return { X, Y, Z };
};

export const frameOf = ({ origin, u, normal, capHeight }: Lying): MarkFrame => ({
  Origin: rounded(origin),
  U: rounded(u),
  Normal: rounded(normal),
  CapHeight: capHeight,
});

/** Its corners, counter-clockwise from the lower left. */
export function cornersOf({ origin, u, normal, w, h }: Lying): [Vector, Vector, Vector, Vector] {
  const along = times(u, w);
  const up = times(cross(normal, u), h);
  return [origin, sum(origin, along), sum(origin, along, up), sum(origin, up)];
}
