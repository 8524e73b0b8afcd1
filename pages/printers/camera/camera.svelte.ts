import { firstDrawing } from "../../server/first-drawing";
import { cameraUrl } from "../../server/transport";
import { keep, lastFrame } from "./last-frames";

/** A frame that is not here after this long is given up. */
export const PATIENCE = 15_000;

/** A camera that has given no picture for this long counts as not answering. */
export const SILENT_MS = 20_000;

/** What one view shows of a printer's camera. */
export class Camera {
  /** The address of the picture with which the view opened; empty while there is none. */
  src = $state("");
  /** The newest frame since. */
  #frame = $state.raw<Blob>();
  seenAt = $state(0);
  /** The picture is the camera's own, not one kept from before. */
  live = $state(false);
  /** It has given no picture for too long. */
  silent = $state(false);
  /** The view is in sight. What comes while it is not is kept, and drawn once it is. */
  inSight = $state(true);

  #drawn: Blob | undefined;
  /** The frame to draw over the first picture. */
  drawn = $derived.by(() => {
    if (this.inSight || !this.#frame) this.#drawn = this.#frame;
    return this.#drawn;
  });

  #printerId = "";
  #silence: ReturnType<typeof setTimeout> | undefined;

  /**
   * Shows the printer's last frame and, while it is online, one new frame after the other, `every`
   * milliseconds apart. Gives back what ends it.
   */
  follow(printerId: string, online: boolean, every: () => number): () => void {
    if (printerId !== this.#printerId) this.#open(printerId);
    this.live = false;
    this.silent = false;
    if (!online) return () => {};

    const ended = new AbortController();
    let timer: ReturnType<typeof setTimeout>;
    const ask = async (tick: number) => {
      await firstDrawing();
      if (document.hidden) await this.#windowBack(ended.signal);
      await this.#next(printerId, tick, ended.signal);
      if (!ended.signal.aborted) timer = setTimeout(ask, every(), tick + 1);
    };
    this.#listen();
    void ask(0);
    return () => {
      ended.abort();
      clearTimeout(timer);
      clearTimeout(this.#silence);
    };
  }

  #open(printerId: string): void {
    this.#printerId = printerId;
    this.#frame = undefined;
    const { picture = "", at = 0 } = lastFrame(printerId) ?? {};
    this.src = addressOf(picture);
    this.seenAt = at;
  }

  /** From now on the camera has a while to give a picture, or what is shown is not what it sees. */
  #listen(): void {
    clearTimeout(this.#silence);
    this.silent = false;
    this.#silence = setTimeout(() => {
      this.silent = true;
      this.live = false;
    }, SILENT_MS);
  }

  /** Nobody sees a hidden window, so its cameras are asked for nothing. */
  async #windowBack(ended: AbortSignal): Promise<void> {
    clearTimeout(this.#silence);
    await new Promise((shown) =>
      document.addEventListener("visibilitychange", shown, { once: true, signal: ended }),
    );
    if (Date.now() - this.seenAt > SILENT_MS) this.live = false;
    this.#listen();
  }

  async #next(printerId: string, tick: number, ended: AbortSignal): Promise<void> {
    const late = new AbortController();
    const timer = setTimeout(() => late.abort(), PATIENCE);
    const picture = await frame(cameraUrl(printerId, tick), AbortSignal.any([ended, late.signal]));
    clearTimeout(timer);
    // Whatever still waits for this request's end would stay as long as the view.
    late.abort();
    if (!picture || ended.aborted) return;

    keep(printerId, picture);
    if (this.src) this.#frame = picture;
    else this.src = addressOf(picture);
    this.seenAt = Date.now();
    this.live = true;
    this.#listen();
  }
}

/** Whoever has drawn the picture gives its address back. */
const addressOf = (picture: Blob | string) =>
  typeof picture === "string" ? picture : URL.createObjectURL(picture);

async function frame(address: string, signal: AbortSignal): Promise<Blob | undefined> {
  try {
    const answer = await fetch(address, { cache: "no-store", signal });
    return answer.status === 200 ? await answer.blob() : undefined;
  } catch {
    return undefined;
  }
}

/** By canvas, which of all frames was drawn there last. */
const drawnLast = new WeakMap<HTMLCanvasElement, number>();
let frames = 0;

/**
 * Draws a frame, whose memory is free again with the next one: of pictures with addresses of their
 * own the browser would keep hundreds. One that is ready late is drawn too, unless a newer one was:
 * on a busy computer all may be late, and the picture would stand still.
 */
export async function draw(canvas: HTMLCanvasElement, frame?: Blob): Promise<void> {
  if (!frame) return;
  const turn = ++frames;
  const picture = await createImageBitmap(frame).catch(() => undefined);
  // Then the last one stays.
  if (!picture) return;
  if (turn < (drawnLast.get(canvas) ?? 0)) return picture.close();
  drawnLast.set(canvas, turn);
  const { width, height } = picture;
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  canvas.getContext("bitmaprenderer")?.transferFromImageBitmap(picture);
}
