import { router } from "../data/router.svelte";
import { refusedHere } from "./floating/refused-here";

/** The tab of the window that is in front. */
export const front = { tab: "" };

/** The page that the person looks at, whatever it is asked to show. */
export const pageShown = () => `${front.tab}:${router.parts.join("/")}`;

/**
 * Does what may take long. Should it fail once the person has gone to another page, that is said
 * there: the page that would say why is gone. `what` failed, where the reason alone would not tell.
 */
export async function toldElsewhere<T>(work: () => Promise<T>, what = ""): Promise<T> {
  const from = pageShown();
  try {
    return await work();
  } catch (failure) {
    if (pageShown() !== from) refusedHere(failure, what);
    throw failure;
  }
}
