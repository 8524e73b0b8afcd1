const TICK_MS = 1000;

/** The current time, kept to the second while anything watches it. */
export const now = $state({ ms: Date.now() });

let watchers = 0;
let timer: ReturnType<typeof setInterval> | undefined;

/** Brings it up to date at once, for a moment that has just begun. */
export function tick(): void {
  now.ms = Date.now();
}

/** Keeps `now` going until the function it gives back is called. */
export function watchClock(): () => void {
  if (watchers++ === 0) {
    tick();
    timer = setInterval(tick, TICK_MS);
  }
  let watching = true;
  return () => {
    if (!watching) return;
    watching = false;
    if (--watchers === 0) clearInterval(timer);
  };
}
