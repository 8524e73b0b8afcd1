import { Box3, BufferAttribute, BufferGeometry, Vector3 } from "three";
import { facesOf } from "./faces";
import { cornersByColor, cornersIn } from "./stl";
import { Triangles } from "./triangles";

/** A part's mesh in mm, in its file's own frame. Triangle k is the file's k-th, everywhere. */
export interface PartMesh {
  /** Three corners a triangle, not shared, each with its triangle's normal. */
  readonly geometry: BufferGeometry;
  readonly triangles: number;
  /** Each triangle's middle, three numbers. */
  readonly middles: Float32Array;
  /** Each triangle's unit normal, three numbers; zeros where it has no area. */
  readonly normals: Float32Array;
  /** How far each triangle's plane lies along its normal. */
  readonly planes: Float32Array;
  readonly tris: Triangles;
}

/** Normals of one plane differ by at most this cosine: 1.5 degrees. */
const SAME_WAY = Math.cos((1.5 * Math.PI) / 180);
/** In mm. */
const SAME_PLANE = 0.05;

/** The geometry of an STL file, with flat faces. */
export const geometryIn = (stl: Uint8Array): BufferGeometry => flatFaced(cornersIn(stl));

/** The same, a geometry for each colour that the file says its triangles have; "" for none. */
export const geometriesIn = (stl: Uint8Array): Map<string, BufferGeometry> =>
  new Map(Array.from(cornersByColor(stl), ([color, corners]) => [color, flatFaced(corners)]));

function flatFaced(corners: Float32Array): BufferGeometry {
  const all = gathered(corners);
  return geometryOf(all, facesOf(all).normals);
}

/** Reads an STL file, binary or text. */
export function read(stl: Uint8Array): PartMesh {
  const corners = gathered(cornersIn(stl));
  const faces = facesOf(corners);
  const geometry = geometryOf(corners, faces.normals);
  return { geometry, triangles: corners.length / 9, ...faces, tris: new Triangles(geometry) };
}

/**
 * Shrinks each triangle that has a corner nowhere, at no number, to a point of one that has not: it
 * keeps its place in the file, and where the part ends can be told.
 */
function gathered(corners: Float32Array): Float32Array {
  const isSomewhere = (i: number) => {
    let sum = 0;
    for (let at = i; at < i + 9; at++) sum += corners[at] as number;
    return Number.isFinite(sum);
  };
  let somewhere = 0;
  while (somewhere < corners.length && !isSomewhere(somewhere)) somewhere += 9;
  for (let i = 0; i < corners.length; i += 9) {
    if (isSomewhere(i)) continue;
    for (let at = i; at < i + 9; at++) corners[at] = corners[somewhere + ((at - i) % 3)] ?? 0;
  }
  return corners;
}

function geometryOf(corners: Float32Array, normals: Float32Array): BufferGeometry {
  const each = new Float32Array(corners.length);
  for (let i = 0, o = 0; i < each.length; i += 9, o += 3) {
    const x = normals[o] as number;
    const y = normals[o + 1] as number;
    const z = normals[o + 2] as number;
    for (let corner = i; corner < i + 9; corner += 3) {
      each[corner] = x;
      each[corner + 1] = y;
      each[corner + 2] = z;
    }
  }
  return new BufferGeometry()
    .setAttribute("position", new BufferAttribute(corners, 3))
    .setAttribute("normal", new BufferAttribute(each, 3));
}

/** The part's box in its own frame; that of a part without triangles is the origin alone. */
export function boxOf({ geometry, triangles }: PartMesh): Box3 {
  if (!geometry.boundingBox) geometry.computeBoundingBox();
  if (triangles === 0 || !geometry.boundingBox) return new Box3(new Vector3(), new Vector3());
  return geometry.boundingBox;
}

/** The triangles that come within the radius of a point in the part's frame. */
export const near = (part: PartMesh, x: number, y: number, z: number, radius: number) =>
  part.tris.within(new Vector3(x, y, z), radius);

/** The triangles that lie in one plane with the given one, wherever on the part. */
export function flat({ normals, planes, triangles }: PartMesh, triangle: number): number[] {
  const [x = 0, y = 0, z = 0] = normals.subarray(3 * triangle, 3 * triangle + 3);
  const plane = planes[triangle] ?? 0;
  const found: number[] = [];
  for (let k = 0, i = 0; k < triangles; k++, i += 3) {
    const way =
      (normals[i] as number) * x + (normals[i + 1] as number) * y + (normals[i + 2] as number) * z;
    if (way >= SAME_WAY && Math.abs((planes[k] as number) - plane) <= SAME_PLANE) found.push(k);
  }
  return found;
}
