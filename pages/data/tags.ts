import { sameFor } from "./same-for";
import { byName } from "./sorting";

/** The longest tag, in characters. */
export const MAX_TAG = 40;

export const TINTS = ["chart-1", "chart-2", "chart-3", "chart-4", "chart-5"] as const;
export type Tint = (typeof TINTS)[number];

/** What can be tagged and filtered: beds and library parts. */
export interface Tagged {
  tags: string[];
  addedBy: string;
}

export interface TagFilter {
  /** Every one must be on the thing. */
  tags: string[];
  /** Who added it; empty for anyone. */
  by: string;
}

export const noFilter: TagFilter = { tags: [], by: "" };

export function cleanTag(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

export function sameTag(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase();
}

export function tagProblem(text: string): string {
  return [...cleanTag(text)].length > MAX_TAG ? `A tag is at most ${MAX_TAG} characters` : "";
}

/** A tag's colour: the same in every list, on every computer. */
export function tintOf(tag: string): Tint {
  let hash = 0;
  for (const character of tag.toLowerCase()) {
    hash = (Math.imul(hash, 31) + (character.codePointAt(0) ?? 0)) >>> 0;
  }
  return TINTS[hash % TINTS.length] as Tint;
}

/** The tags after some were put on and others taken off. */
export function retagged(tags: string[], add: string[], remove: string[]): string[] {
  const all = [...tags];
  for (const tag of add.map(cleanTag)) {
    if (tag && !all.some((other) => sameTag(other, tag))) all.push(tag);
  }
  const off = remove.map(cleanTag);
  return all.filter((tag) => !off.some((other) => sameTag(cleanTag(tag), other)));
}

export function filtering(filter: TagFilter): boolean {
  return filter.tags.length > 0 || filter.by !== "";
}

export function carries(thing: Tagged, filter: TagFilter): boolean {
  return (
    (!filter.by || sameTag(thing.addedBy, filter.by)) &&
    filter.tags.every((wanted) => thing.tags.some((tag) => sameTag(tag, wanted)))
  );
}

interface TallyEntry {
  /** The form met first. */
  label: string;
  count: number;
}

/** The tags in use and the people who added things, counted. */
export const tally = sameFor((things: readonly Tagged[]) => ({
  tags: counted(things.flatMap(({ tags }) => tags)),
  by: counted(things.map(({ addedBy }) => addedBy).filter(Boolean)),
}));

function counted(words: string[]): TallyEntry[] {
  const entries = new Map<string, TallyEntry>();
  for (const label of words) {
    const key = label.toLowerCase();
    const entry = entries.get(key);
    if (entry) entry.count++;
    else entries.set(key, { label, count: 1 });
  }
  return [...entries.values()].sort((a, b) => byName(a.label, b.label));
}
