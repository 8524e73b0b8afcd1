import { forget, recallJson, remember } from "../../data/page-storage";

/** A frame older than this is not shown any more. */
export const KEEP = 7 * 24 * 60 * 60_000;
/** One printer's frame is written to the page's storage at most this often. */
export const SAVE_EVERY = 30_000;

const PREFIX = "quarn.camera.";

export interface Frame {
  /** Its bytes, or what was stored of them: an address that holds them all. */
  picture: Blob | string;
  at: number;
}

const memory = new Map<string, Frame>();
const savedAt = new Map<string, number>();

const isYoung = ({ at }: { at: number }) => Date.now() - at < KEEP;

function stored(key: string): Frame | undefined {
  const { data, at } = (recallJson(key) ?? {}) as { data?: unknown; at?: unknown };
  return typeof data === "string" && typeof at === "number" ? { picture: data, at } : undefined;
}

/** The last picture a printer's camera gave, also before the last start. */
export function lastFrame(printerId: string): Frame | undefined {
  return [memory.get(printerId), stored(PREFIX + printerId)].find(
    (frame) => frame && isYoung(frame),
  );
}

/** Keeps a frame that has just come. */
export function keep(printerId: string, picture: Blob): void {
  const now = Date.now();
  memory.set(printerId, { picture, at: now });

  if (now - (savedAt.get(printerId) ?? 0) < SAVE_EVERY) return;
  savedAt.set(printerId, now);
  const reader = new FileReader();
  reader.onload = () =>
    remember(PREFIX + printerId, JSON.stringify({ data: reader.result, at: Date.now() }));
  reader.readAsDataURL(picture);
}

/** Frees the storage that frames nobody will see again take, those of removed printers above all. */
export function dropOldFrames(): void {
  const keys = Object.keys(localStorage).filter((key) => key.startsWith(PREFIX));
  for (const key of keys) {
    const frame = stored(key);
    if (!frame || !isYoung(frame)) forget(key);
  }
}
