import { SvelteMap, SvelteSet } from "svelte/reactivity";
import { clamp } from "../../kit/scale";
import type { PartCard } from "./cards";
import { type PartKind, partKey } from "./kinds";

const MOST = 999;

/** What a person chose of an element's parts: ticks by the parts, all else by the keys of their cards. */
export class Picks {
  readonly #ticked = new SvelteSet<string>();
  readonly #counts = new SvelteMap<string, number>();
  readonly #ways = new SvelteMap<string, number>();
  /** The ways of parts that were brought in since they were listed. */
  readonly #brought = new SvelteSet<string>();
  /** The person says how many of each. */
  readonly #counted: boolean;

  constructor(counted: boolean) {
    this.#counted = counted;
  }

  has({ key }: PartCard): boolean {
    return this.#ticked.has(key);
  }

  /**
   * Ticks all of these, or none. Parts named alike may turn out to be cards of their own: all of them stay
   * ticked, but where a count was typed only the one that was seen with it.
   */
  tick(cards: readonly PartCard[], on: boolean): void {
    for (const { key: seen, ways } of cards) {
      for (const key of ways.flatMap(({ parts }) => parts.map((part) => partKey(part)))) {
        if (on && (key === seen || !this.#counts.has(seen))) this.#ticked.add(key);
        else this.#ticked.delete(key);
      }
    }
  }

  /** The way a part is to be made. */
  way(card: PartCard): PartKind {
    const { ways } = card;
    return ways[this.#ways.get(card.key) ?? 0] ?? (ways.at(-1) as PartKind);
  }

  choose(card: PartCard, way: number): void {
    if (card.ways[way] !== this.way(card)) this.#counts.delete(card.key);
    this.#ways.set(card.key, way);
    this.tick([card], true);
  }

  count(card: PartCard): number {
    return this.#counted ? (this.#counts.get(card.key) ?? this.way(card).count) : 1;
  }

  /** Takes the text of a count's field. What is no number brings back the way's own count. */
  setCount(card: PartCard, text: string): void {
    const typed = text.trim() === "" ? Number.NaN : Math.floor(Number(text));
    if (Number.isFinite(typed)) this.#counts.set(card.key, clamp(typed, 0, MOST));
    else this.#counts.delete(card.key);
    if (this.count(card) > 0) this.tick([card], true);
  }

  /** The cards to add. */
  chosen(cards: readonly PartCard[]): PartCard[] {
    return cards.filter((card) => this.has(card) && this.count(card) > 0);
  }

  /** A part made that way is where it was to go. What was chosen of it since stays chosen. */
  added(card: PartCard, way: PartKind): void {
    this.#brought.add(way.key);
    if (this.way(card).key !== way.key) return;
    this.#counts.delete(card.key);
    this.tick([card], false);
  }

  isInLibrary(way: PartKind): boolean {
    return way.parts[0].entryId !== "" || this.#brought.has(way.key);
  }
}
