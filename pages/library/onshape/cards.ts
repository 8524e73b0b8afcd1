import { type PartFilter, RegistryState } from "../../../protocol";
import { filtersOf } from "./filters";
import { type PartKind, partKey, registered } from "./kinds";

/** A part to choose, with the ways it is made. */
export interface PartCard {
  /** Stays the same however the parts of a studio are counted together. */
  key: string;
  /** The part registry's name for it, else that in Onshape. */
  name: string;
  onshapeName: string;
  ways: [PartKind, ...PartKind[]];
  /** The keys of the filters it falls in. */
  filters: string[];
  /** The filter it is shut away under; empty for one that is always listed. */
  fold: string;
  /** How many parts in Onshape are this one item to the part registry. */
  places: number;
}

/** The filters that parts fall in by what the registry says they are. */
const BY_KIND: Record<string, string> = { printed: "printable", bought: "bought", cut: "cut" };

/** A card for each part; those that the part registry knows as one item are joined. */
export function cardsOf(kinds: readonly PartKind[], said: readonly PartFilter[]): PartCard[] {
  const filters = filtersOf(said);
  const parts = new Map<string, PartCard["ways"]>();
  for (const kind of kinds) {
    const key = partKey(kind.parts[0]);
    const ways = parts.get(key);
    if (ways) ways.push(kind);
    else parts.set(key, [kind]);
  }
  return oneItemOne([...parts].map(([key, ways]) => cardOf(key, ways, filters)));
}

function cardOf(key: string, ways: PartCard["ways"], filters: readonly PartFilter[]): PartCard {
  const [{ name: onshapeName, parts }] = ways;
  const registration = ways.map(registered).find(Boolean);
  const byKind = BY_KIND[registration?.kind ?? ""];
  const wanted = registration?.filters.length ? registration.filters : [byKind];
  const isStandard = !registration && parts[0].standardContent;
  const held = filters.filter(
    ({ key, standard }) => wanted.includes(key) || (isStandard && standard),
  );
  return {
    key,
    name: registration?.name || onshapeName,
    onshapeName,
    ways,
    filters: held.map(({ key }) => key),
    fold: held.find(({ fold }) => fold)?.key ?? "",
    places: 1,
  };
}

function itemKey({ ways: [way, ...others] }: PartCard): string | undefined {
  const registration = registered(way);
  if (others.length > 0 || registration?.state !== RegistryState.KNOWN) return undefined;
  const { partId, versionMark, variant } = registration;
  return partId && [partId, versionMark, variant].join("\0");
}

/** Joins the cards of parts that the part registry knows as one item. */
function oneItemOne(cards: readonly PartCard[]): PartCard[] {
  const items = new Map<string, PartCard>();
  return cards.filter((card) => {
    const key = itemKey(card);
    const kept = key ? items.get(key) : undefined;
    if (kept) joinCard(kept, card);
    else if (key) items.set(key, card);
    return !kept;
  });
}

function joinCard(kept: PartCard, { ways: [way], places }: PartCard): void {
  const [into] = kept.ways;
  const [a, b] = [into.parts[0], way.parts[0]];
  // One model of a thing that is bought, listed part by part.
  const isOneModel =
    registered(way)?.kind === "bought" &&
    a.documentId === b.documentId &&
    a.elementId === b.elementId;
  into.count = isOneModel ? Math.max(into.count, way.count) : into.count + way.count;
  into.parts.push(...way.parts);
  into.checking ||= way.checking;
  kept.places += places;
}
