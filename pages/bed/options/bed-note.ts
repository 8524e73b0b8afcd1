/** What a bed that was brought in from a project says of itself. */
interface NoteParts {
  /**
   * Lines that are neither blank nor a list, joined by spaces.
   */
  text: string;
  kept: string[];
  notKept: string[];
}

const KEPT = "Kept:";
const NOT_KEPT = "Not kept:";

export function noteParts(note: string): NoteParts {
  const lines = note.split("\n").map((line) => line.trim());
  // Takes the first line with the prefix: "Kept: plates; supports." gives "plates" and "supports".
  // Without such a line the split leaves one empty piece, which the filter drops, so the list is
  // empty.
  const listed = (prefix: string) =>
    (lines.find((line) => line.startsWith(prefix)) ?? "")
      .slice(prefix.length)
      .replace(/\.$/, "")
      .split("; ")
      .map((piece) => piece.trim())
      .filter(Boolean);
  const isListed = (line: string) => line.startsWith(KEPT) || line.startsWith(NOT_KEPT);
  return {
    text: lines.filter((line) => line && !isListed(line)).join(" "),
    kept: listed(KEPT),
    notKept: listed(NOT_KEPT),
  };
}
