/** How long nobody may have used the window before pages are loaded that nobody has gone to. */
const IDLE = 2_000;

interface Loadable {
  load(): Promise<void>;
}

/** Loads one page after the other while the window is idle, so that each is there when it is gone to. */
export function loadAhead(pages: readonly Loadable[]): void {
  const rest = [...pages];
  const over = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const wait = (ms: number) => {
    clearTimeout(timer);
    timer = setTimeout(next, ms);
  };
  const next = async () => {
    const page = rest.shift();
    if (!page) return over.abort();
    await page.load();
    wait(0);
  };
  for (const use of ["pointerdown", "keydown", "wheel"]) {
    addEventListener(use, () => wait(IDLE), { passive: true, signal: over.signal });
  }
  wait(IDLE);
}
