import { live } from "../../server/live.svelte";
import { beds } from "../../server/transport";

/** At the latest after so long the next mesh is read, in ms. */
const IDLE_MS = 500;

/** The hashes of meshes still to be read ahead, the next one first. */
let waiting: string[] = [];
let reading = false;

/**
 * Reads parts' meshes before they are needed, one at a time while the page is idle. What is asked for
 * `now` begins at once.
 */
export async function warmParts(hashes: readonly string[], now = false): Promise<void> {
  const { KEEP, partNow, partOf } = await import("../../view3d/part-cache");
  // More would push out what was read.
  const most = KEEP / 2;
  const wanted = hashes.filter((hash) => hash && !partNow(hash));
  waiting = [...new Set([...new Set(wanted)].slice(0, most).concat(waiting))].slice(0, most);
  if (reading) return;
  reading = true;
  for (let atOnce = now; waiting.length > 0; atOnce = false) {
    if (!atOnce) await idle();
    const hash = waiting.shift();
    // Whoever needs it is told if it cannot be read.
    if (hash) await partOf(hash).catch(() => {});
  }
  reading = false;
}

const idle = () => new Promise((done) => requestIdleCallback(done, { timeout: IDLE_MS }));

/** Reads the parts of each bed the pointer comes over, so that it opens with them. */
export function watchBeds(page: Document): () => void {
  let last = "";
  const over = ({ target }: Event) => {
    const marked = (target as Element).closest?.<HTMLElement>("[data-bed], [data-item]");
    const { bed, item } = marked?.dataset ?? {};
    // The items of a list may be beds; what is none has no parts to read.
    const id = bed || (item && live.bed(item) ? item : "");
    if (!id || id === last) return;
    last = id;
    void warmBed(id);
  };
  page.addEventListener("pointerover", over);
  return () => page.removeEventListener("pointerover", over);
}

async function warmBed(id: string): Promise<void> {
  const bed = live.bed(id) ?? (await beds.getBed({ id }).catch(() => undefined))?.bed;
  await warmParts(bed?.items.map(({ previewSha256 }) => previewSha256) ?? [], true);
}
