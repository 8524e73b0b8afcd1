import { tick } from "svelte";

/** Notes in the editor's log how long an edit took until it showed. */
export async function timed<T>(
  what: string,
  run: () => T | Promise<T>,
  began = performance.now(),
): Promise<T> {
  const result = await run();
  void shown(what, began);
  return result;
}

/** The same for work that is done already and shows with the next picture. */
export async function shown(what: string, began: number): Promise<void> {
  await tick();
  requestAnimationFrame(() => window.quarn?.timing?.(what, performance.now() - began));
}
