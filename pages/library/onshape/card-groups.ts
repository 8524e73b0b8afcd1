/*
 * Gathers cards under the filters they fall in, leaving out filters without cards. A card can
 * stand in several offered groups, but is shut away under one filter at most.
 */
import type { PartFilter } from "../../../protocol";
import type { PartCard } from "./cards";
import { filtersOf } from "./filters";

interface FilteredCards {
  filter: PartFilter;
  cards: PartCard[];
}

/**
 * An empty array vanishes in the flatMap of the callers, so a filter without cards gives no group.
 */
const withCards = (filter: PartFilter, cards: PartCard[]) =>
  cards.length > 0 ? { filter, cards } : [];

/** The groups that can be chosen at one stroke. */
export function offered(cards: readonly PartCard[], said: readonly PartFilter[]): FilteredCards[] {
  return filtersOf(said)
    .filter(({ offer }) => offer)
    .flatMap((filter) =>
      withCards(
        filter,
        cards.filter(({ filters }) => filters.includes(filter.key)),
      ),
    );
}

/** The groups that are shut away. */
export function folded(cards: readonly PartCard[], said: readonly PartFilter[]): FilteredCards[] {
  return filtersOf(said)
    .filter(({ fold }) => fold)
    .flatMap((filter) =>
      withCards(
        filter,
        cards.filter(({ fold }) => fold === filter.key),
      ),
    );
}
