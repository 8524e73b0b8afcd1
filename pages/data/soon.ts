const PAUSE_MS = 200;

/** Makes one piece of work of a burst of calls: it runs a moment after the last of them. */
export function soon(work: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return () => {
    clearTimeout(timer);
    timer = setTimeout(work, PAUSE_MS);
  };
}
