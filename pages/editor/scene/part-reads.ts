import type { PartMesh } from "../../../geometry/part-mesh";
import { message } from "../../data/formats";
import { nextTry } from "../../server/slot.svelte";
import { partOf } from "../../view3d/part-cache";

const SLOW_MESH = 3000;
/** After so many tries a part goes without its mesh until that comes. */
const MESH_TRIES = 3;
/** In ms; it waits longer each time, up to the longest. */
const MESH_RETRY = 3000;
const LONGEST_RETRY = 15_000;

/**
 * Reads a part's mesh for the scene, however often that takes while it is `wanted`: a server may be
 * away for long. `missed` is told of each failure once it is likely to take a while.
 */
export async function readPart(
  sha: string,
  wanted: () => boolean,
  missed = () => {},
): Promise<PartMesh | undefined> {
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
      if (tries <= MESH_TRIES)
        note(`mesh failed ${sha.slice(0, 12)} ${message(failure).slice(0, 40)}`);
      if (tries >= MESH_TRIES) missed();
      await nextTry(Math.min(MESH_RETRY * tries, LONGEST_RETRY));
    }
  }
  return undefined;
}
