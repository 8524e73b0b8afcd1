import { hullOf } from "../../geometry/outline";
import type { Mesh } from "../mesh";
import type { Quaternion } from "../records";
import { squareTurn } from "../square-turn";
import { type Matrix, matrixOf, radians } from "../turn";
import { cross, sum, times, unit, type Vector } from "../vectors";
import { cornersOn, type Flat } from "./flats";

/** So much of a normal points up where a face counts as top; or down, as bottom. */
const LEVEL = 0.9;

const turned = (m: Matrix, [x, y, z]: Vector): Vector => [
  m[0] * x + m[1] * y + m[2] * z,
  m[3] * x + m[4] * y + m[5] * z,
  m[6] * x + m[7] * y + m[8] * z,
];

const turnedBack = (m: Matrix, [x, y, z]: Vector): Vector => [
  m[0] * x + m[3] * y + m[6] * z,
  m[1] * x + m[4] * y + m[7] * z,
  m[2] * x + m[5] * y + m[8] * z,
];

/** The way text runs on a face of a part that lies so, for someone who stands before the plate. */
export function straightOn(mesh: Mesh, flat: Flat, rotation: Quaternion): Vector {
  const matrix = matrixOf(rotation);
  const normal = turned(matrix, flat.normal);
  if (Math.abs(normal[2]) < LEVEL) {
    // Up stays up: text runs level.
    return turnedBack(matrix, unit(cross([0, 0, 1], normal)));
  }
  const level = unit(sum([1, 0, 0], times(normal, -normal[0])));
  const u = turnedBack(matrix, level);
  return alongEdges(mesh, flat, u);
}

/** The same way turned so that it runs along the face's edges, if it has any to speak of. */
function alongEdges(mesh: Mesh, flat: Flat, u: Vector): Vector {
  const v = cross(flat.normal, u);
  const askew = -radians(squareTurn(hullOf(cornersOn(mesh, flat, u, v))));
  return sum(times(u, Math.cos(askew)), times(v, Math.sin(askew)));
}

/** How far up a face looks, from -1 to 1. */
export const upwards = ({ normal }: Flat, rotation: Quaternion): number =>
  turned(matrixOf(rotation), normal)[2];

/** Names a face by how the part lies; follows "On the ". */
export function nameOf({ normal }: Pick<Flat, "normal">, rotation: Quaternion): string {
  const [x, y, z] = turned(matrixOf(rotation), normal);
  if (z > LEVEL) return "top";
  if (z < -LEVEL) return "bottom";
  const side =
    Math.abs(x) > Math.abs(y) ? (x > 0 ? "right side" : "left side") : y > 0 ? "back" : "front";
  if (Math.abs(z) < 0.2) return side;
  return z > 0 ? `sloping ${side}` : `underside of the ${side}`;
}
