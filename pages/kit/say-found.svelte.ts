import { plural } from "../data/formats";
import { say } from "./say";

/** The shortest pause after which what was typed so far is told about. */
const PAUSE_MS = 700;

/**
 * Has a screen reader say how much a search has found once the person pauses, and again when another
 * text finds that much, or the same one more or less. `search` is empty while nothing is searched for,
 * `found` gives nothing until it is known, and `hasMore` is whether only the first of them are counted.
 */
export function sayFound(
  search: () => string,
  found: () => number | undefined,
  hasMore = () => false,
): void {
  const text = $derived(search().trim());
  // A list that is read again mostly holds as much as before.
  const count = $derived(found());
  const more = $derived(hasMore());
  $effect(() => {
    if (!text || count === undefined) return;
    const results = `${more ? "More than " : ""}${plural(count, "result")}`;
    const words = count > 0 ? results : "Nothing found";
    const pause = setTimeout(say, PAUSE_MS, words);
    return () => clearTimeout(pause);
  });
}
