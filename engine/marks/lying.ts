import type { MarkFrame, Vector as Record } from "../records";
import { cross, dot, sum, times, type Vector } from "../vectors";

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

export const middleOf = ({ origin, u, normal, w, h }: Lying): Vector =>
  sum(origin, times(u, w / 2), times(cross(normal, u), h / 2));

/** Whether a mark lies in a plane. */
export function isBeside(
  { origin, normal }: Lying,
  face: { normal: Vector; plane: number },
): boolean {
  return dot(normal, face.normal) > 0.99 && Math.abs(dot(origin, face.normal) - face.plane) < 0.1;
}

/** Its box as two triangles, their corners as they lie along two directions, in turn. */
export function boxOn({ origin, u, normal, w, h }: Lying, along: Vector, up: Vector): Float64Array {
  const right = sum(origin, times(u, w));
  const high = times(cross(normal, u), h);
  const corners = [origin, right, sum(right, high), origin, sum(right, high), sum(origin, high)];
  return Float64Array.from(corners.flatMap((at) => [dot(along, at), dot(up, at)]));
}
