import { type Searchable, type Span, search } from "../word-match";

/** One option of a long list. */
export interface Choice extends Searchable {
  value: string;
  /** "#" and six hexadecimal digits: a swatch stands before the label. */
  color?: string | undefined;
  /** A usual option, listed before the others. */
  standard?: boolean | undefined;
  disabled?: boolean | undefined;
}

interface ChoiceRow {
  choice: Choice;
  /** The letters of its label that were found. */
  spans: Span[];
  /** Its place among all rows. */
  index: number;
}

export interface ChoiceSection {
  name: "chosen" | "standard" | "rest";
  rows: ChoiceRow[];
}

/**
 * The options as the list shows them. While something is typed, the finds, the usual ones first;
 * else the chosen option if it is not a usual one, the usual ones and the rest.
 */
export function sections(
  query: string,
  options: readonly Choice[],
  value: string | undefined,
): ChoiceSection[] {
  const typed = query.trim() !== "";
  const usual = options.filter((option) => option.standard);
  const others = options.filter((option) => !option.standard);
  const apart = typed || usual.length === 0 ? [] : others.filter((one) => one.value === value);
  const parts: [ChoiceSection["name"], Choice[]][] = [
    ["chosen", apart],
    ["standard", usual],
    ["rest", others.filter((option) => !apart.includes(option))],
  ];
  let index = 0;
  return parts
    .map(([name, choices]) => ({
      name,
      rows: search(query, choices).map(({ item, spans }) => ({
        choice: item,
        spans,
        index: index++,
      })),
    }))
    .filter((section) => section.rows.length > 0);
}

/** The value `by` rows further down, or up when negative; with none lit yet, from before the first. */
export function stepped(
  values: readonly string[],
  lit: string | undefined,
  by: number,
): string | undefined {
  const at = lit === undefined ? -1 : values.indexOf(lit);
  const from = at < 0 ? (by > 0 ? -1 : 0) : at;
  return values[Math.max(0, Math.min(from + by, values.length - 1))];
}
