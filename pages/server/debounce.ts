const PAUSE_MS = 200;
/** Changes that never pause, as those of many busy printers, must not put the work off for good. */
const LONGEST_MS = 2000;

/** Makes one piece of work of a burst of calls: it runs a moment after the last of them. */
export function soon(work: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let latest = 0;
  return () => {
    const now = performance.now();
    if (timer === undefined) latest = now + LONGEST_MS;
    clearTimeout(timer);
    timer = setTimeout(
      () => {
        timer = undefined;
        work();
      },
      Math.min(PAUSE_MS, Math.max(latest - now, 0)),
    );
  };
}
