import { onDestroy } from "svelte";
import { refusedHere } from "./floating/refused-here";

function isHere(): () => boolean {
  let here = true;
  onDestroy(() => {
    here = false;
  });
  return () => here;
}

/**
 * Lets `run` do nothing once the component that asks for this is gone: an answer that comes late
 * must not close the sheet that was opened since.
 */
export function whileHere<Args extends unknown[]>(
  run: (...args: Args) => void,
): (...args: Args) => void {
  const here = isHere();
  return (...args) => {
    if (here()) run(...args);
  };
}

/**
 * Has a sheet do what may take long, and close. Should it fail once the sheet is gone, that is said
 * where the person is; `what` failed, where the reason alone would not tell.
 */
export function closingAfter(close: () => void, what = "") {
  const here = isHere();
  return async (send: () => Promise<unknown>): Promise<void> => {
    try {
      await send();
      if (here()) close();
    } catch (failure) {
      if (!here()) refusedHere(failure, what);
      throw failure;
    }
  };
}
