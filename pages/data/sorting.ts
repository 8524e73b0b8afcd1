let rules: Intl.Collator | undefined;

/**
 * Compares names as a person sorts them: "P1S 2" comes before "P1S 10". The rules are loaded at the
 * first use: that takes long, and a page that opens sorts few of its lists.
 */
export function byName(a: string, b: string): number {
  rules ??= new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
  return rules.compare(a, b);
}
