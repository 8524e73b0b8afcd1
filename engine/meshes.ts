import { cornersIn } from "../geometry/stl";
import { cube, Mesh } from "./mesh";

/** In bytes of corners; what was used longest ago goes first. */
const MOST = 2 ** 28;

/** In mm. A longer part was told in another unit, and what is beyond all measure is no length. */
const LARGEST = 2000;
const BEYOND = 1e6;

/** The meshes that the pages sent, by their keys. */
export class Meshes {
  readonly #held = new Map<string, Mesh>([["", cube()]]);

  /** Reads a mesh file; answers why it cannot. */
  take(key: string, bytes: Uint8Array): string {
    try {
      const corners = cornersIn(bytes);
      if (corners.length === 0) return "it holds no triangles";
      const size = longestSide(corners);
      if (!(size < BEYOND)) return "it is damaged";
      if (size > LARGEST) return `it is ${Math.round(size / 1000)} m long`;
      this.#held.set(key, new Mesh(corners));
      return "";
    } catch (failure) {
      return failure instanceof Error ? failure.message : String(failure);
    }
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
      if (bytes <= MOST || kept.has(key)) return;
      this.#held.delete(key);
      bytes -= corners.byteLength;
    }
  }
}

/** Of the mesh's box; not a number when any corner is none. */
function longestSide(corners: Float32Array): number {
  const least = [Infinity, Infinity, Infinity];
  const most = [-Infinity, -Infinity, -Infinity];
  for (let i = 0; i < corners.length; i++) {
    const at = corners[i] as number;
    least[i % 3] = Math.min(least[i % 3] as number, at);
    most[i % 3] = Math.max(most[i % 3] as number, at);
  }
  return Math.max(...most.map((end, axis) => end - (least[axis] as number)));
}
