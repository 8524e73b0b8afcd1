import { decode, encode } from "../clone";
import { passOn } from "./after-page";
import { knowPaths } from "./files";
import { openLink } from "./link";
import type { PageFacts, PageState } from "./messages";
import { runPreload } from "./preload";
import { fetchSchemes } from "./schemes";
import { standAsWindow } from "./stand";

/**
 * What runs in every document before the page's own scripts. It gives the page what Electron's own
 * Chromium has and this one lacks. Each function goes there as its own source text, so it may use
 * nothing outside itself.
 */
export function pageScript(
  facts: PageFacts,
  state: PageState,
  preload: string | undefined,
): string {
  // While one script takes another's place, a document may start with both.
  return `if (window.top === window && !("${facts.name}" in window)) {
    const facts = ${JSON.stringify(facts)};
    const link = (${openLink})(facts, ${JSON.stringify(state)});
    const pathOf = (${knowPaths})(link);
    (${standAsWindow})(link, facts);
    (${passOn})(link, facts);
    (${fetchSchemes})(facts);
    link.tell({ kind: "started" });
    ${preload ? `(${runPreload})(link, pathOf, ${encode}, ${decode}, (require, module, exports) => {${preload}\n});` : ""}
  }`;
}
