import { cornersIn } from "../geometry/stl";
import { cube, Mesh, sizeOf } from "./mesh";

/** In bytes of corners; what was used longest ago goes first. */
const MOST = 2 ** 28;
/** However few corners a part has, what is worked out of it takes up to several megabytes. */
const KEPT = 64;

/** In mm: what is beyond all measure is no length. */
const BEYOND = 1e9;

/** The meshes that the pages sent, by their keys. */
export class Meshes {
  readonly #held = new Map<string, Mesh>([["", cube()]]);

  /** Reads a mesh file. One that does not read holds up no other: the check tells of it. */
  take(key: string, bytes: Uint8Array): void {
    this.#held.set(key, meshIn(bytes));
  }

  missing(keys: Iterable<string>): string[] {
    return [...new Set(keys)].filter((key) => !this.#held.has(key));
  }

  get(key: string): Mesh {
    const mesh = this.#held.get(key);
    if (!mesh) throw new Error(`The mesh ${key} is not there.`);
    return mesh;
  }

  /** Forgets what is too much, but none of those just used. */
  trim(used: Iterable<string>): void {
    for (const key of new Set(["", ...used])) {
      const mesh = this.get(key);
      this.#held.delete(key);
      this.#held.set(key, mesh);
    }
    const kept = new Set(["", ...used]);
    let bytes = 0;
    for (const { corners } of this.#held.values()) bytes += corners.byteLength;
    for (const [key, { corners }] of this.#held) {
      if ((bytes <= MOST && this.#held.size <= KEPT) || kept.has(key)) return;
      this.#held.delete(key);
      bytes -= corners.byteLength;
    }
  }
}

function meshIn(bytes: Uint8Array): Mesh {
  try {
    const corners = cornersIn(bytes);
    if (corners.length === 0) return cube("it holds no triangles");
    const isMeasurable = sizeOf(corners).every((side) => side < BEYOND);
    return isMeasurable ? new Mesh(corners) : cube("some of its corners are nowhere");
  } catch (failure) {
    const why = failure instanceof Error ? failure.message : String(failure);
    return cube(why.charAt(0).toLowerCase() + why.slice(1));
  }
}
