import { OnDemand } from "../kit/on-demand.svelte";

// What pages without 3D of their own use of it. Drawing takes much code, so it comes when it is
// first needed, and the window starts without it.

/** In a page's first second, in ms, it draws the printers and their camera pictures. */
const FIRST_PICTURES = 1000;

export const Plate3D = new OnDemand(async () => {
  const left = FIRST_PICTURES - performance.now();
  if (left > 0) await new Promise((done) => setTimeout(done, left));
  return import("./sliced/Plate3D.svelte");
});
export const FileView = new OnDemand(() => import("./FileView.svelte"));

/** Reads a stored mesh, once for all who ask while it is kept. */
export async function partOf(sha256: string) {
  const meshes = await import("./part-cache");
  return meshes.partOf(sha256);
}
