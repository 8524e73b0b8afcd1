import { plural } from "../data/formats";
import { say } from "./say";

/** The shortest pause after which what was typed so far is told about. */
const PAUSE_MS = 700;

/**
 * Has a screen reader say how much a search has found once the person pauses. `found` is asked again
 * when anything it reads changes, and gives nothing while there is nothing to say.
 */
export function sayFound(found: () => number | undefined): void {
  $effect(() => {
    const count = found();
    if (count === undefined) return;
    const words = count > 0 ? `${plural(count, "result")}` : "Nothing found";
    const pause = setTimeout(say, PAUSE_MS, words);
    return () => clearTimeout(pause);
  });
}
