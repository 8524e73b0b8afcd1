import { create } from "@bufbuild/protobuf";
import { type PartFilter, PartFilterSchema } from "../../../protocol";
import type { PartCard } from "./cards";

/** What parts are sorted by where the part registry has no filters of its own. */
const STANDING_FILTERS = [
  { key: "printable", label: "Printable", offer: true, position: 10 },
  { key: "bought", label: "Bought hardware", fold: true, standard: true, position: 20 },
  { key: "cut", label: "Cut from sheet", fold: true, position: 30 },
].map((filter) => create(PartFilterSchema, filter));

/** The filters in force, in their order. */
export function filtersOf(said: readonly PartFilter[]): PartFilter[] {
  const filters = said.length > 0 ? said : STANDING_FILTERS;
  return filters.toSorted((a, b) => a.position - b.position);
}

interface FilteredCards {
  filter: PartFilter;
  cards: PartCard[];
}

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
