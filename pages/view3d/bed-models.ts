/*
 * Turns stored files, named by their SHA-256, into what a bed is drawn from: an STL becomes a
 * geometry plus its upward faces with texture coordinates, an SVG becomes a texture. Both go
 * through a cache, where `load` starts a read or joins one and `now` gives a finished result
 * without waiting. Callers share the same objects, so disposing of or changing one affects all who
 * hold it.
 */
import {
  type BufferAttribute,
  BufferGeometry,
  Float32BufferAttribute,
  type Texture,
  Vector3,
} from "three";
import { geometryIn } from "../../geometry/part-mesh";
import { blobBytes } from "../server/transport";
import { textureOf } from "./drawn-texture";

/** A printer's bed as its maker drew it. */
export interface Outline {
  geometry: BufferGeometry;
  /** The faces that face upwards, with the picture's coordinates. */
  top: BufferGeometry;
}

/** The width in px at which a bed's picture is drawn. */
const PICTURE_PX = 1024;

/** Reads stored files once for the whole page; what failed is tried again. */
class Once<T> {
  readonly #read: (bytes: Uint8Array<ArrayBuffer>) => T | Promise<T>;
  /**
   * Holds finished reads as well as running ones, so later calls get the same promise.
   */
  readonly #reading = new Map<string, Promise<T | undefined>>();
  /**
   * Filled only on success, so `now` gives undefined both during a read and after a failed one.
   */
  readonly #done = new Map<string, T>();

  constructor(read: (bytes: Uint8Array<ArrayBuffer>) => T | Promise<T>) {
    this.#read = read;
  }

  now(sha256: string): T | undefined {
    return this.#done.get(sha256);
  }

  /** Gives nothing when it cannot be read. */
  load(sha256: string): Promise<T | undefined> {
    const known = this.#reading.get(sha256);
    if (known) return known;
    const reading = this.#load(sha256);
    this.#reading.set(sha256, reading);
    return reading;
  }

  async #load(sha256: string): Promise<T | undefined> {
    try {
      const thing = await this.#read(await blobBytes(sha256));
      this.#done.set(sha256, thing);
      return thing;
    } catch {
      // Without this, the failed promise would be handed out for good and the file never read
      // again.
      this.#reading.delete(sha256);
      return undefined;
    }
  }
}

/**
 * `outlineOf` and `pictureOf` are hoisted and may stand below, but the class has to come before
 * these lines.
 */
export const outlines = new Once(outlineOf);
export const pictures = new Once(pictureOf);

/** The picture spans the model's whole footprint. */
function outlineOf(stl: Uint8Array): Outline {
  const geometry = geometryIn(stl);
  geometry.computeBoundingBox();
  const { min, max } = geometry.boundingBox ?? { min: new Vector3(), max: new Vector3() };
  // A model without any width would divide 0 by 0; with 1 its coordinates become 0.
  const across = max.x - min.x || 1;
  const deep = max.y - min.y || 1;
  const position = geometry.getAttribute("position") as BufferAttribute;
  const normal = geometry.getAttribute("normal") as BufferAttribute;
  const corners: number[] = [];
  const places: number[] = [];
  for (let i = 0; i < position.count; i++) {
    // Keeps faces tilted less than 60 degrees from straight up. The new geometry has no index, so
    // three corners in a row make a triangle, which needs the corners of a face to share one
    // normal.
    if (normal.getZ(i) <= 0.5) continue;
    const [x, y] = [position.getX(i), position.getY(i)];
    corners.push(x, y, position.getZ(i));
    // From -128 to 128, a corner at 64 lands at 192 / 256 = 0.75.
    places.push((x - min.x) / across, (y - min.y) / deep);
  }
  const top = new BufferGeometry()
    .setAttribute("position", new Float32BufferAttribute(corners, 3))
    .setAttribute("uv", new Float32BufferAttribute(places, 2));
  top.computeVertexNormals();
  return { geometry, top };
}

async function pictureOf(svg: Uint8Array<ArrayBuffer>): Promise<Texture> {
  const address = URL.createObjectURL(new Blob([svg], { type: "image/svg+xml" }));
  try {
    const image = new Image();
    image.src = address;
    // Rejects when the picture cannot be read, which the cache turns into undefined.
    await image.decode();
    const canvas = document.createElement("canvas");
    canvas.width = PICTURE_PX;
    // A picture of 200 by 100 becomes 1024 by 512. The least of 1 keeps a very flat one from
    // having no rows.
    canvas.height = Math.max(1, Math.round((PICTURE_PX * image.height) / (image.width || 1)));
    canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
    const texture = textureOf(canvas);
    texture.anisotropy = 8;
    return texture;
  } finally {
    // Runs after a failure too; by now the pixels are on the canvas and the address is no longer
    // needed.
    URL.revokeObjectURL(address);
  }
}
