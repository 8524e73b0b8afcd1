import { Box3, BufferAttribute, BufferGeometry, Vector3 } from "three";
import { cornersIn } from "./stl";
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
export function geometryIn(stl: Uint8Array): BufferGeometry {
  const corners = cornersIn(stl);
  return geometryOf(corners, facesOf(corners).normals);
}

/** Reads an STL file, binary or text. */
export function read(stl: Uint8Array): PartMesh {
  const corners = cornersIn(stl);
  const faces = facesOf(corners);
  const geometry = geometryOf(corners, faces.normals);
  return { geometry, triangles: corners.length / 9, ...faces, tris: new Triangles(geometry) };
}

function facesOf(at: Float32Array) {
  const triangles = at.length / 9;
  const middles = new Float32Array(3 * triangles);
  const normals = new Float32Array(3 * triangles);
  const planes = new Float32Array(triangles);
  for (let k = 0, i = 0, o = 0; k < triangles; k++, i += 9, o += 3) {
    const ax = at[i] as number;
    const ay = at[i + 1] as number;
    const az = at[i + 2] as number;
    const bx = at[i + 3] as number;
    const by = at[i + 4] as number;
    const bz = at[i + 5] as number;
    const cx = at[i + 6] as number;
    const cy = at[i + 7] as number;
    const cz = at[i + 8] as number;
    const x = (by - ay) * (cz - az) - (bz - az) * (cy - ay);
    const y = (bz - az) * (cx - ax) - (bx - ax) * (cz - az);
    const z = (bx - ax) * (cy - ay) - (by - ay) * (cx - ax);
    const length = Math.sqrt(x * x + y * y + z * z) || 1;
    normals[o] = x / length;
    normals[o + 1] = y / length;
    normals[o + 2] = z / length;
    middles[o] = (ax + bx + cx) / 3;
    middles[o + 1] = (ay + by + cy) / 3;
    middles[o + 2] = (az + bz + cz) / 3;
    planes[k] = (x * ax + y * ay + z * az) / length;
  }
  return { middles, normals, planes };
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
