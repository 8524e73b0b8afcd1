/**
 * Finds one attribute in the text of a tag and decodes its entities; unknown ones stay as written.
 * The pattern for a name is built once and shared by later calls.
 */
const ENTITIES: Record<string, string> = { lt: "<", gt: ">", amp: "&", quot: '"', apos: "'" };

const patterns = new Map<string, RegExp>();

/** The value of a tag's attribute. */
export function attribute(tag: string, name: string): string | undefined {
  let pattern = patterns.get(name);
  if (!pattern) {
    // The space or colon in front lets "path" match `p:path` but keeps "id" from matching
    // `objectid`.
    pattern = new RegExp(`[\\s:]${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`);
    patterns.set(name, pattern);
  }
  const found = pattern.exec(tag);
  const value = found?.[1] ?? found?.[2];
  return value?.replace(/&(#x[\da-f]+|#\d+|\w+);/gi, (whole, word: string) => {
    if (word[0] !== "#") return ENTITIES[word] ?? whole;
    const code = word[1] === "x" ? Number.parseInt(word.slice(2), 16) : Number(word.slice(1));
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}
