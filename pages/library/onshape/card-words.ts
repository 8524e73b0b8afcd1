/*
 * Puts a card's numbers into words for the page.
 */
import type { PartCard } from "./cards";
import { factsOf, type PartKind } from "./kinds";

/** What a card's parts are in Onshape, when it is made that way. */
export function placeWords({ places }: PartCard, way: PartKind, isStudio: boolean): string {
  // The first case that fits wins: a card joined from several places says so even in an assembly,
  // and whether copies are still being checked matters in a studio alone.
  const { length } = way.parts;
  if (places > 1) return `${places} parts in Onshape, one item to the part registry`;
  if (!isStudio) return `${way.count} in the assembly`;
  if (way.checking) return `${length} named alike, checking they are copies`;
  return length > 1 ? `${length} copies in the studio` : "In the studio";
}

export function cardTip({ name, onshapeName }: PartCard, way: PartKind): string {
  // Onshape's name gets a line where the registry calls the part something else.
  const inOnshape = name === onshapeName ? [] : [`In Onshape: ${onshapeName}`];
  return [name, ...inOnshape, ...factsOf(way)].join("\n");
}

export function kindsWords(count: number): string {
  return `${count} ${count === 1 ? "kind of part" : "kinds of parts"}`;
}
