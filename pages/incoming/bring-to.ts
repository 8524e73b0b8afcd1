import { refusedHere } from "../kit/floating/refused-here";
import { pageShown } from "../kit/told-elsewhere";
import { SomeFailed } from "./bringing.svelte";
import type { PartsTarget } from "./parts-target";

/** Whether a target shows itself what failed, for another try. */
export const showsFailed = (to: PartsTarget, failure: unknown): failure is SomeFailed =>
  Boolean(to.offersAgain) && failure instanceof SomeFailed;

/** Brings parts to a target, and says why some failed unless that is seen there. Tells whether all came. */
export async function bringTo(to: PartsTarget, bring: () => Promise<unknown>): Promise<boolean> {
  const from = pageShown();
  try {
    await bring();
    return true;
  } catch (failure) {
    if (pageShown() !== from || !showsFailed(to, failure)) refusedHere(failure);
    return false;
  }
}
