import { plural } from "../data/formats";
import { say } from "./say";

/** The shortest pause after which what was typed so far is told about. */
const PAUSE_MS = 700;

/**
 * Has a screen reader say how much a search has found once the person pauses. `found` is asked again
 * when anything it reads changes, and gives nothing while there is nothing to say. `hasMore` is whether
 * only the first of them are counted.
 */
export function sayFound(found: () => number | undefined, hasMore = () => false): void {
  $effect(() => {
    const count = found();
    if (count === undefined) return;
    const results = `${hasMore() ? "More than " : ""}${plural(count, "result")}`;
    const words = count > 0 ? results : "Nothing found";
    const pause = setTimeout(say, PAUSE_MS, words);
    return () => clearTimeout(pause);
  });
}
