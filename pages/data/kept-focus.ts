/** What can have the focus. */
const FOCUSABLE = "[tabindex], a[href], button, input, select, textarea";

/** A page may still read its list when it is drawn: so long is waited for it, in milliseconds. */
const WAIT_MS = 3000;

/** What had the focus on a page that was left. */
export interface KeptFocus {
  /** Its place among what can have it. */
  place: number;
  words: string;
}

/**
 * Nothing has the focus, or only the heading to which it went as there was nothing better, or what has
 * just been hidden with its page.
 */
export function isFocusFree(): boolean {
  const at = document.activeElement ?? document.body;
  return at === document.body || at.matches("h1, h2, h3") || !at.checkVisibility();
}

// Times go on while somebody is elsewhere.
const wordsOf = (element: Element) =>
  (element.getAttribute("aria-label") ?? element.textContent ?? "").replace(/\d+/g, "");

const focusableIn = (page: Element) => [...page.querySelectorAll<HTMLElement>(FOCUSABLE)];

export function focusIn(page: Element): KeptFocus | undefined {
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement) || !page.contains(focused)) return undefined;
  return { place: focusableIn(page).indexOf(focused), words: wordsOf(focused) };
}

/** Gives the focus back once its place is drawn, unless something else has it; gives what ends that. */
export function focusAgain(page: Element, { place, words }: KeptFocus): () => void {
  const end = () => {
    clearTimeout(wait);
    drawn.disconnect();
  };
  const look = () => {
    const isLost = isFocusFree();
    const found = isLost ? nearest(focusableIn(page), place, words) : undefined;
    found?.focus({ preventScroll: true });
    if (found || !isLost) end();
  };
  const drawn = new MutationObserver(look);
  const wait = setTimeout(end, WAIT_MS);
  drawn.observe(page, { childList: true, subtree: true });
  look();
  return end;
}

/** The element with the same words that is the fewest places away. */
function nearest(all: readonly HTMLElement[], place: number, words: string) {
  for (let far = 0; far < Math.max(all.length, place + 1); far++) {
    const found = [all[place - far], all[place + far]].find((one) => one && wordsOf(one) === words);
    if (found) return found;
  }
  return undefined;
}
