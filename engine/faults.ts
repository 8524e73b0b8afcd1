import { after, edgesOf } from "../geometry/edges";
import type { Quaternion } from "./records";
import { LARGEST } from "./shadow";
import type { Shape } from "./shape";
import { matrixOf } from "./turn";
import type { Vector } from "./vectors";

/** In mm: a part that is no longer came out of its program in a larger unit. */
const SMALLEST = 1;
/** In mm: what is thinner is no layer. */
const THINNEST = 0.05;
/** Of a part's surface: with more of it missing at the sides, or anywhere, its layers do not close. */
const [ASIDE, ANYWHERE] = [0.05, 0.6];

/** What keeps a part that lies so from being printed, wherever it stands; begins with "is ", or is empty. */
export function faultOf(mesh: Shape, rotation: Quaternion): string {
  if (mesh.damage) return `is damaged: ${mesh.damage}`;
  const longest = Math.max(...mesh.size);
  if (longest > LARGEST) return `is ${told(mesh.size)}: was it made in another unit?`;
  if (longest < SMALLEST) return `is only ${told(mesh.size)}: was it made in metres?`;
  if (isOpen(mesh, rotation)) return "is open: a part of its surface is missing";
  const { surface, volume } = mesh.solid;
  if (Math.min(...mesh.size) < THINNEST || 2 * volume < THINNEST * surface) {
    return `is too thin to print: ${told(mesh.size)}`;
  }
  return "";
}

/** A part's size in words. */
export const told = (size: Vector): string => `${size.map(digits).join(" × ")} mm`;

/** To a tenth where that says anything. */
function digits(mm: number): string {
  return Number(mm.toFixed(mm < 10 ? 1 : 0)).toLocaleString("en");
}

function isOpen(mesh: Shape, rotation: Quaternion): boolean {
  const { surface, lacking } = mesh.solid;
  const [xx, xy, xz, yx, yy, yz] = matrixOf(rotation);
  const [x, y, z] = lacking;
  // What lacks only its bottom or top still closes in each layer.
  const aside = Math.hypot(xx * x + xy * y + xz * z, yx * x + yy * y + yz * z);
  const missing = Math.hypot(x, y, z) > ANYWHERE * surface || aside > ASIDE * surface;
  // Triangles that are merely turned inside out look the same so far, but leave no rim.
  return missing && mesh.rim ** 2 > 4 * Math.PI * ASIDE * surface;
}

/** How long the edges are at which a surface ends, in mm. */
export function rimOf(corners: Float32Array): number {
  const { first: edges } = edgesOf(corners);
  const times = new Int32Array(edges.length);
  for (const edge of edges) times[edge] = (times[edge] as number) + 1;
  let length = 0;
  for (const [edge, count] of times.entries()) {
    if (count % 2 === 0) continue;
    const [a, b] = [3 * edge, 3 * after(edge)];
    const along = (axis: number) => (corners[a + axis] as number) - (corners[b + axis] as number);
    length += Math.hypot(along(0), along(1), along(2));
  }
  return length;
}
