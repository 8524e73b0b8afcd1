/**
 * Compares texts as a person sorts them. Its rules are loaded at the first use: that takes long, and
 * a page that opens sorts few of its lists.
 */
export function sorting(options?: Intl.CollatorOptions): (a: string, b: string) => number {
  let rules: Intl.Collator | undefined;
  return (a, b) => {
    rules ??= new Intl.Collator(undefined, options);
    return rules.compare(a, b);
  };
}
