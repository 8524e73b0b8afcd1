import { OnDemand } from "../kit/on-demand.svelte";

// What pages without 3D of their own use of it. Drawing takes much code, so it comes when it is
// first needed, and the window starts without it.

/** The latest in a page's life, in ms, at which plates are drawn in 3D without a picture before them. */
const LATEST = 3000;

/** Settles once the page has drawn its first picture: mostly a printer's, from its camera. */
function firstPicture(): Promise<void> {
  return new Promise((done) => {
    const seen = new PerformanceObserver((list) => {
      if (list.getEntries().some((paint) => "url" in paint && paint.url)) over();
    });
    const over = () => {
      seen.disconnect();
      done();
    };
    seen.observe({ type: "largest-contentful-paint", buffered: true });
    setTimeout(over, LATEST - performance.now());
  });
}

export const Plate3D = new OnDemand(async () => {
  await firstPicture();
  return import("./sliced/Plate3D.svelte");
});
export const FileView = new OnDemand(() => import("./FileView.svelte"));

/** Reads a stored mesh, once for all who ask while it is kept. */
export async function partOf(sha256: string) {
  const meshes = await import("./part-cache");
  return meshes.partOf(sha256);
}
