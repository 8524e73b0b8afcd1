let region: HTMLElement | undefined;
const words: string[] = [];

/** A region is heard when its words change some time after it came into the page. */
const SOON = 100;

/**
 * Has a screen reader say what came of a press, in the words that the page has for who sees it. It lets
 * what the focus went to be told first.
 */
export function say(text: string): void {
  if (typeof document === "undefined" || words.push(text) > 1) return;
  region ??= document.body.appendChild(document.createElement("div"));
  region.className = "unseen";
  region.role = "status";
  region.textContent = "";
  setTimeout(() => {
    // A paragraph each, between which a pause is made.
    for (const said of words.splice(0)) {
      const line = document.createElement("p");
      line.textContent = said;
      region?.append(line);
    }
  }, SOON);
}
