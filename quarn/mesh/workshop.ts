import type { Manifold, ManifoldToplevel } from "manifold-3d";
import { firstAlike } from "../../geometry/first-alike";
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
  const mesh = new Mesh({ numProp: 3, ...indexed(soup) });
  try {
    return new Manifold(mesh);
  } catch {
    // Its corners may be a little apart, which takes longer to find out.
  }
  try {
    return new Manifold(mesh.merge());
  } catch {
    return undefined;
  }
}

// Plain loops: others take many times as long for hundreds of thousands of triangles.

/** The corners, each once, which of them each triangle has, and the triangles' own numbers. */
function indexed(soup: Soup) {
  const corners = soup.length / 3;
  const places = new Int32Array(soup.length);
  // Those that agree to a ten-thousandth of a millimetre are one.
  for (let i = 0; i < places.length; i++) places[i] = Math.round((soup[i] as number) * 1e4);
  const first = firstAlike(places, 3);
  const triVerts = new Uint32Array(corners);
  const points = new Float32Array(soup.length);
  let count = 0;
  for (let corner = 0; corner < corners; corner++) {
    const alike = first[corner] as number;
    if (alike === corner) {
      for (let i = 0; i < 3; i++) points[3 * count + i] = soup[3 * corner + i] as number;
      triVerts[corner] = count++;
    } else triVerts[corner] = triVerts[alike] as number;
  }
  const faceID = new Uint32Array(corners / 3);
  for (let triangle = 0; triangle < faceID.length; triangle++) faceID[triangle] = triangle;
  return { triVerts, vertProperties: points.subarray(0, 3 * count), faceID };
}

export function soupOf(solid: Solid): Soup {
  const { numProp, vertProperties, triVerts } = solid.getMesh();
  const soup = new Float32Array(triVerts.length * 3);
  for (let corner = 0; corner < triVerts.length; corner++) {
    const at = (triVerts[corner] as number) * numProp;
    for (let i = 0; i < 3; i++) soup[3 * corner + i] = vertProperties[at + i] as number;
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
