import { firstDrawing } from "../server/first-drawing";
import { inbox } from "../server/transport";

const EVERY = 30_000;
/** Nobody is taken to be there once nothing was touched for this long. */
const IDLE = 120_000;

/** Tells the server while somebody uses this window; call what it gives back to stop. */
export function attend(): () => void {
  let used = performance.now();
  const report = async () => {
    await firstDrawing();
    if (document.hasFocus() && performance.now() - used < IDLE) inbox.attend({}).catch(() => {});
  };
  const touched = new AbortController();
  for (const event of ["pointermove", "pointerdown", "keydown", "wheel"]) {
    const use = () => {
      used = performance.now();
    };
    addEventListener(event, use, { capture: true, passive: true, signal: touched.signal });
  }
  void report();
  const timer = setInterval(report, EVERY);
  return () => {
    clearInterval(timer);
    touched.abort();
  };
}
