import { live } from "../server/live.svelte";
import { partOf } from "../view3d/on-demand";

/** The most meshes read ahead for one bed. */
const MOST = 32;

/** Reads the parts of each bed the pointer comes over, so that it opens with them. */
export function watchBeds(page: Document): () => void {
  let last = "";
  const over = ({ target }: Event) => {
    const marked = (target as Element).closest?.<HTMLElement>("[data-bed], [data-item]");
    // The items of a list may be beds; what is none has no parts to read.
    const id = marked?.dataset.bed ?? marked?.dataset.item;
    if (!id || id === last) return;
    last = id;
    warmBed(id);
  };
  page.addEventListener("pointerover", over);
  return () => page.removeEventListener("pointerover", over);
}

async function warmBed(id: string): Promise<void> {
  const items = live.bed(id)?.items ?? [];
  const hashes = new Set(items.map(({ previewSha256 }) => previewSha256).filter(Boolean));
  for (const hash of [...hashes].slice(0, MOST)) await partOf(hash).catch(() => {});
}
