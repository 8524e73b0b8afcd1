import type { Manifold, ManifoldToplevel } from "manifold-3d";
import type { Soup } from "./soup";

export type Solid = Manifold;

/**
 * Makes solids of triangles, so that one can be cut out of another. They lie in a memory of their
 * own, which goes with the workshop that they were made in: open one for each piece of work.
 */
export async function openWorkshop(): Promise<ManifoldToplevel> {
  const { default: load } = await import("manifold-3d");
  const tools = await load();
  tools.setup();
  return tools;
}

/** None for a mesh that does not close. */
export function solidOf({ Manifold, Mesh }: ManifoldToplevel, soup: Soup): Solid | undefined {
  const triVerts = Uint32Array.from({ length: soup.length / 3 }, (_, corner) => corner);
  const faceID = Uint32Array.from({ length: soup.length / 9 }, (_, triangle) => triangle);
  const mesh = new Mesh({ numProp: 3, vertProperties: soup, triVerts, faceID });
  try {
    return new Manifold(mesh.merge());
  } catch {
    return undefined;
  }
}

export function soupOf(solid: Solid): Soup {
  const { numProp, vertProperties, triVerts } = solid.getMesh();
  const soup = new Float32Array(triVerts.length * 3);
  for (const [corner, vertex] of triVerts.entries()) {
    const at = vertex * numProp;
    soup.set(vertProperties.subarray(at, at + 3), corner * 3);
  }
  return soup;
}

/** For each triangle of a solid that of `source` which it is a piece of; -1 for none. */
export function originsIn(solid: Solid, source: Solid): Int32Array {
  const { triVerts, runIndex, runOriginalID, faceID } = solid.getMesh();
  const origins = new Int32Array(triVerts.length / 3).fill(-1);
  for (const [run, id] of runOriginalID.entries()) {
    if (id !== source.originalID()) continue;
    const [from = 0, to = 0] = [runIndex[run], runIndex[run + 1]].map((at = 0) => at / 3);
    origins.set(faceID.subarray(from, to), from);
  }
  return origins;
}
