import { fold, wordsIn } from "../../rules/search-words";

// Finds typed words in the labels of a list, ranks the finds and says which letters to highlight.

/** A stretch of a text, from the first position up to but not including the second. */
export type Span = [start: number, end: number];

export interface Searchable {
  label: string;
  /** A second line, searched but never highlighted. */
  detail?: string | undefined;
  /** Words that are searched and never shown. */
  match?: string | undefined;
}

interface Find {
  spans: Span[];
  /** Lower is better. */
  rank: number;
}

interface Hit<Item> extends Find {
  item: Item;
}

interface Piece {
  text: string;
  hit: boolean;
}

/** The cost of a word found only beside the label. */
const COST_ONLY_IN_MORE = 4;

const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u;

function startsWord(text: string, at: number): boolean {
  return at <= 0 || !LETTER_OR_DIGIT.test(text.charAt(at - 1));
}

function endsWord(text: string, at: number): boolean {
  return at >= text.length || !LETTER_OR_DIGIT.test(text.charAt(at));
}

/** The best place of a word in a folded text: at its start, as a word, starting one, or inside one. */
function place(text: string, word: string): { cost: number; at: number } | undefined {
  let best: { cost: number; at: number } | undefined;
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    const cost =
      at === 0 ? 0 : !startsWord(text, at) ? 3 : endsWord(text, at + word.length) ? 1 : 2;
    if (!best || cost < best.cost) best = { cost, at };
    if (cost === 0) break;
  }
  return best;
}

/** Whether every typed word is in the item somewhere, and how well. */
export function find(query: string, item: Searchable): Find | undefined {
  return findWords(wordsIn(query), item);
}

function findWords(typed: readonly string[], item: Searchable): Find | undefined {
  if (typed.length === 0) return { spans: [], rank: 0 };
  const label = fold(item.label);
  const more = fold(`${item.match ?? ""} ${item.detail ?? ""}`);
  const spans: Span[] = [];
  let rank = label === typed.join(" ") ? -1 : 0;
  for (const word of typed) {
    const found = place(label, word);
    if (found) {
      spans.push([found.at, found.at + word.length]);
      rank += found.cost;
    } else if (more.includes(word)) {
      rank += COST_ONLY_IN_MORE;
    } else {
      return undefined;
    }
  }
  return { spans: merged(spans), rank };
}

/** Spans in order, those that touch or overlap made one. */
export function merged(spans: readonly Span[]): Span[] {
  const kept: Span[] = [];
  for (const [start, end] of spans.toSorted((a, b) => a[0] - b[0])) {
    const last = kept.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else kept.push([start, end]);
  }
  return kept;
}

/** The items in which every typed word is found, the best first. */
export function search<Item extends Searchable>(
  query: string,
  items: readonly Item[],
): Hit<Item>[] {
  const typed = wordsIn(query);
  const hits = items.flatMap((item) => {
    const found = findWords(typed, item);
    return found ? [{ item, ...found }] : [];
  });
  return typed.length > 0 ? hits.sort((a, b) => a.rank - b.rank) : hits;
}

/** A label cut into the pieces that were found and those between them. */
export function split(label: string, spans: readonly Span[]): Piece[] {
  const text = label.normalize("NFC");
  const pieces: Piece[] = [];
  let from = 0;
  for (const [start, end] of spans) {
    if (start > from) pieces.push({ text: text.slice(from, start), hit: false });
    pieces.push({ text: text.slice(start, end), hit: true });
    from = end;
  }
  if (from < text.length || pieces.length === 0)
    pieces.push({ text: text.slice(from), hit: false });
  return pieces;
}
