import { onDestroy } from "svelte";

/**
 * Lets `run` do nothing once the component that asks for this is gone: an answer that comes late
 * must not close the sheet that was opened since.
 */
export function whileHere<Args extends unknown[]>(
  run: (...args: Args) => void,
): (...args: Args) => void {
  let here = true;
  onDestroy(() => {
    here = false;
  });
  return (...args) => {
    if (here) run(...args);
  };
}
