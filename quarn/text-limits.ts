import { invalid } from "./refusals";

/** What people read in a line of a list. */
const LINE = /^(name|title|tags?)$/i;
const LONGEST_LINE = 500;
/** A printer's end G-code or a part's settings are the longest that anyone writes. */
const LONGEST = 200_000;

/** Refuses texts so long that everyone who is sent them would have to wait. */
export function checkTexts(value: unknown, name = ""): void {
  if (typeof value === "string") {
    const most = LINE.test(name) ? LONGEST_LINE : LONGEST;
    if (value.length > most)
      throw invalid(`That text is too long: it can have ${most.toLocaleString("en")} letters`);
  } else if (Array.isArray(value)) {
    // Numbers by the thousand, as in a mark's outline, need no look each.
    if (typeof value[0] !== "number") for (const one of value) checkTexts(one, name);
  } else if (value && typeof value === "object" && !ArrayBuffer.isView(value)) {
    for (const [key, one] of Object.entries(value)) checkTexts(one, key);
  }
}
