import { OnDemand } from "../kit/on-demand.svelte";

// What pages without 3D of their own use of it. Drawing takes much code, so it comes when it is
// first needed, and the window starts without it.

export const Plate3D = new OnDemand(() => import("./sliced/Plate3D.svelte"));
export const FileView = new OnDemand(() => import("./FileView.svelte"));

/** Reads a stored mesh, once for all who ask while it is kept. */
export async function partOf(sha256: string) {
  const meshes = await import("./part-cache");
  return meshes.partOf(sha256);
}
