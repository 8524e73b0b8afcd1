/** An item's place in its list's content, as measured when a drag began, in pixels. */
export interface Place {
  top: number;
  height: number;
}

/** `dy` kept between the first and the last place. */
export function clamp(places: Place[], from: number, dy: number): number {
  const top = (index: number) => places.at(index)?.top ?? 0;
  const own = top(from);
  return Math.min(Math.max(dy, top(0) - own), top(-1) - own);
}

/**
 * The index at which the item taken at `from` lands once it was dragged by `dy`: the slot, among
 * those that the other items leave, whose middle is nearest to its own.
 */
export function landing(places: Place[], from: number, dy: number): number {
  const taken = places[from];
  if (!taken) return from;
  // Slots are as tall as the taken item, so their tops compare as their middles do.
  const top = taken.top + dy;
  let slot = places[0]?.top ?? 0;
  let nearest = 0;
  let least = Math.abs(slot - top);
  const others = places.toSpliced(from, 1);
  for (const [i, { height }] of others.entries()) {
    slot += height;
    const distance = Math.abs(slot - top);
    if (distance >= least) continue;
    nearest = i + 1;
    least = distance;
  }
  return nearest;
}

/** How far an item makes way for the one of this height that is dragged from one index to another. */
export function room(index: number, from: number, to: number, height: number): number {
  if (from < index && index <= to) return -height;
  return to <= index && index < from ? height : 0;
}

export function moved(ids: string[], from: number, to: number): string[] {
  const id = ids[from];
  return id === undefined ? ids : ids.toSpliced(from, 1).toSpliced(to, 0, id);
}

/** The id that the moved one then stands before; empty when it is the last. */
export function before(ids: string[], from: number, to: number): string {
  return moved(ids, from, to)[to + 1] ?? "";
}

/**
 * Where an id stands in a list that a marker parts in two: whether behind the marker, and before
 * which id of its part.
 */
export function placed(
  order: string[],
  id: string,
  marker: string,
): { after: boolean; before: string } {
  const at = order.indexOf(id);
  const next = order[at + 1] ?? "";
  return { after: at > order.indexOf(marker), before: next === marker ? "" : next };
}
