import type { PartMesh } from "../../../geometry/part-mesh";
import { message } from "../../data/formats";
import { partOf } from "../../view3d/part-cache";

const SLOW_MESH = 3000;
const MESH_TRIES = 3;
/** In ms; the second time it waits twice as long. */
const MESH_RETRY = 3000;

/**
 * Reads a part's mesh for the scene, more than once if need be. Gives none when it cannot be read, or
 * is no longer `wanted`.
 */
export async function readPart(sha: string, wanted: () => boolean): Promise<PartMesh | undefined> {
  for (let tries = 1; wanted(); tries++) {
    const began = performance.now();
    const note = (words: string) => window.quarn?.timing?.(words, performance.now() - began);
    try {
      const part = await partOf(sha);
      if (!wanted()) return undefined;
      if (performance.now() - began > SLOW_MESH) note(`mesh slow ${sha.slice(0, 12)}`);
      return part;
    } catch (failure) {
      if (!wanted()) return undefined;
      note(`mesh failed ${sha.slice(0, 12)} ${message(failure).slice(0, 40)}`);
      if (tries === MESH_TRIES) return undefined;
      await new Promise((done) => setTimeout(done, MESH_RETRY * tries));
    }
  }
  return undefined;
}
