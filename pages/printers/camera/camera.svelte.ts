import { firstDrawing } from "../../server/first-drawing";
import { cameraUrl } from "../../server/transport";
import { keep, lastFrame } from "./last-frames";

/** A frame that is not here after this long is given up. */
export const PATIENCE = 15_000;

/** A camera may miss this many requests in a row. */
const PATIENT_TRIES = 8;

/** What one view shows of a printer's camera. */
export class Camera {
  /** The picture's address; empty while there is none. */
  src = $state("");
  seenAt = $state(0);
  /** The picture is the camera's own, not one kept from before. */
  live = $state(false);
  /** How many requests in a row brought nothing. */
  tries = $state(0);
  /** So many that the camera counts as not answering. */
  silent = $derived(this.tries > PATIENT_TRIES);
  /** The view is in sight. What comes while it is not is kept, and drawn once it is. */
  inSight = $state(true);

  #drawn = "";
  /** The address of the picture to draw. */
  drawn = $derived.by(() => {
    if (this.inSight) this.#drawn = this.src;
    return this.#drawn;
  });

  /**
   * Shows the printer's last frame and, while it is online, one new frame after the other, `every`
   * milliseconds apart. Gives back what ends it.
   */
  follow(printerId: string, online: boolean, every: () => number): () => void {
    const last = lastFrame(printerId);
    this.src = last?.url ?? "";
    this.seenAt = last?.at ?? 0;
    this.live = false;
    if (!online) return () => {};

    const ended = new AbortController();
    let timer: ReturnType<typeof setTimeout>;
    const ask = async (tick: number) => {
      await firstDrawing();
      await this.#next(printerId, tick, ended.signal);
      if (!ended.signal.aborted) timer = setTimeout(ask, every(), tick + 1);
    };
    ask(0);
    return () => {
      ended.abort();
      clearTimeout(timer);
    };
  }

  async #next(printerId: string, tick: number, ended: AbortSignal): Promise<void> {
    const late = new AbortController();
    const timer = setTimeout(() => late.abort(), PATIENCE);
    const signal = AbortSignal.any([ended, late.signal]);
    const bytes = await frame(cameraUrl(printerId, tick), signal);
    const url = bytes && URL.createObjectURL(bytes);
    // Decoded beforehand, a frame takes the place of the last one without a blink.
    if (url && this.inSight) await Promise.race([decode(url), aborted(signal)]);
    clearTimeout(timer);
    // Whatever still waits for this request's end would stay as long as the view.
    late.abort();

    if (ended.aborted) {
      if (url) URL.revokeObjectURL(url);
    } else if (url) {
      keep(printerId, url, bytes);
      this.src = url;
      this.seenAt = Date.now();
      this.live = true;
      this.tries = 0;
    } else {
      this.tries++;
      // What is shown is no longer what the camera sees.
      if (this.silent) this.live = false;
    }
  }
}

async function frame(address: string, signal: AbortSignal): Promise<Blob | undefined> {
  try {
    const answer = await fetch(address, { cache: "no-store", signal });
    return answer.status === 200 ? await answer.blob() : undefined;
  } catch {
    return undefined;
  }
}

async function decode(url: string): Promise<void> {
  const image = new Image();
  image.src = url;
  await image.decode().catch(() => {});
}

function aborted(signal: AbortSignal): Promise<void> {
  return new Promise((done) => {
    if (signal.aborted) done();
    else signal.addEventListener("abort", () => done(), { once: true });
  });
}
