// How what a person types finds a name: in every list, in the window's search and at the server.

/** The text without accents and capitals, each letter at its place in the text as it is composed. */
export function fold(text: string): string {
  if (/^[ -~]*$/.test(text)) return text.toLowerCase();
  let folded = "";
  // Some systems keep the accents in the names of files as characters of their own.
  for (const unit of text.normalize("NFC").split("")) {
    const parts = unit.normalize("NFD");
    // Only what is a letter and its marks comes apart: a Korean syllable is made of three letters.
    const base = /^.\p{M}+$/u.test(parts) ? parts.charAt(0) : unit;
    folded += base.toLowerCase().charAt(0);
  }
  return folded;
}

export function wordsIn(query: string): string[] {
  return fold(query).split(/\s+/).filter(Boolean);
}

/** Tells the texts that have every typed word. */
export function having(query: string): (text: string) => boolean {
  const words = wordsIn(query);
  return (text) => {
    const letters = fold(text);
    return words.every((word) => letters.includes(word));
  };
}
