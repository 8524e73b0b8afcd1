import { router } from "../data/router.svelte";
import { refusedHere } from "./floating/refused-here";

/** The tab of the window that is in front. */
export const front = { tab: "" };

/** The page that the person looks at, whatever it is asked to show. */
export const pageShown = () => `${front.tab}:${router.place.join("/")}`;

/** The same, with what it shows, and which time it is looked at: it is built anew for who comes back to it. */
const visit = () => `${front.tab}:${router.parts.join("/")} ${router.visits}`;

/**
 * Does what may take long. Should it fail once the person has left the page, that is said where they
 * are: what would say why is gone. `what` failed, where the reason alone would not tell.
 */
export async function toldElsewhere<T>(work: () => Promise<T>, what = ""): Promise<T> {
  const from = visit();
  try {
    return await work();
  } catch (failure) {
    if (visit() !== from) refusedHere(failure, what);
    throw failure;
  }
}
