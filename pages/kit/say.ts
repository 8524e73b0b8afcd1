import { topSheet } from "./floating/layers";

let region: HTMLElement | undefined;
const words: string[] = [];

/** A region is heard when its words change some time after it came into the page. */
const SOON = 100;

/**
 * Has a screen reader say what came of a press, in the words that the page has for who sees it. It lets
 * what the focus went to be told first.
 */
export function say(text: string): void {
  if (typeof document !== "undefined" && words.push(text) === 1) speakSoon();
}

/** Some hear nothing that stands beside an open dialog. */
function speakSoon(): void {
  const said = document.createElement("div");
  said.className = "unseen";
  said.role = "status";
  region?.remove();
  region = said;
  (topSheet() ?? document.body).append(said);
  setTimeout(() => {
    // The dialog was closed meanwhile.
    if (!said.isConnected) return speakSoon();
    // A paragraph each, between which a pause is made.
    for (const text of words.splice(0)) {
      const line = document.createElement("p");
      line.textContent = text;
      said.append(line);
    }
  }, SOON);
}
