import type { Bed, BedItem } from "../../../protocol";
import { same } from "../../server/compare";
import { having } from "./having";

/** Plates before and after something was done to them. */
export interface Change {
  before: Bed[];
  after: Bed[];
}

/** Fields that mean nothing without one another. */
const TOGETHER = [
  ["color", "colorCode"],
  ["filament", "anyFilament"],
  ["brim", "brimFromMm"],
  ["uid", "uidCustom"],
  ["engravePlace", "engraveChoice"],
];
/** Fields that are for a value of another one alone: each revision of a part has triangles of its own. */
const BOUND = new Map([["supportPaint", "revisionId"]]);
/** Fields whose own fields are changed one by one. */
const OPEN = ["settings", "overrides"];

type Fields = Record<string, unknown>;
type Place = { plate: string; item: BedItem };

export const undoing = ({ before, after }: Change): Change => ({ before: after, after: before });

/**
 * Does a change to plates that are not, or no longer, those it was made on. Only what it changed is
 * changed; where others changed the same since, it wins. A part is never lost or doubled by it, and a
 * plate that it takes away stays when there are parts on it that it does not know.
 */
export function withChange({ before, after }: Change, now: Bed[]): Bed[] {
  if (now === before) return after;
  if (after === before) return now;
  const [was, will, is] = [before, after, now].map(places) as [Places, Places, Places];
  const taken = new Set(before.map(({ id }) => id));
  for (const { id } of after) taken.delete(id);

  const plates = withPlates({ before, after }, now);
  // Where others deleted all there was, new parts come with the plate that they were put on.
  if (plates.length === 0)
    plates.push(...after.filter(({ items }) => items.some(({ id }) => !was.has(id))));
  const items = new Map(plates.map(({ id }) => [id, [] as BedItem[]]));
  const coming: Place[] = [];
  for (const [id, { plate, item }] of is) {
    const [from, to] = [was.get(id), will.get(id)];
    if (from && !to) continue;
    let part = item;
    if (from && to) {
      part = withFields(from.item, to.item, item);
      if (from.plate !== to.plate && items.has(to.plate)) {
        coming.push({ plate: to.plate, item: part });
        continue;
      }
      // A place on one plate says nothing on another.
      if (part !== item && plate !== to.plate) part = { ...part, placement: item.placement };
    }
    items.get(plate)?.push(part);
  }
  for (const [id, place] of will) if (!was.has(id) && !is.has(id)) coming.push(place);
  for (const { plate, item } of coming) {
    const order = after.find(({ id }) => id === plate)?.items ?? [];
    const there = items.get(plate);
    if (there) insert(there, item, order);
    // Its plate is gone: it comes to another one, where it has no place yet.
    else items.get(plates[0]?.id ?? "")?.push(having(item, { placement: undefined }));
  }
  return plates
    .map((plate) => {
      const own = items.get(plate.id) ?? [];
      const asIs =
        own.length === plate.items.length && own.every((item, i) => item === plate.items[i]);
      return asIs ? plate : { ...plate, items: own };
    })
    .filter(({ id, items }) => !taken.has(id) || items.length > 0);
}

type Places = Map<string, Place>;

function places(plates: Bed[]): Places {
  return new Map(
    plates.flatMap(({ id: plate, items }) => items.map((item) => [item.id, { plate, item }])),
  );
}

/** The plates that are there or come, each with the change done to all but its parts. */
function withPlates({ before, after }: Change, now: Bed[]): Bed[] {
  const was = new Map(before.map((plate) => [plate.id, plate]));
  const will = new Map(after.map((plate) => [plate.id, plate]));
  const plates = now.map((plate) => {
    const [from, to] = [was.get(plate.id), will.get(plate.id)];
    return from && to ? withFields(from, to, plate) : plate;
  });
  const known = new Set(now.map(({ id }) => id));
  for (const plate of after) {
    if (!was.has(plate.id) && !known.has(plate.id)) insert(plates, plate, after);
  }
  return plates;
}

/** Puts a thing behind the one it follows in `order`. */
function insert<T extends { id: string }>(list: T[], thing: T, order: readonly T[]): void {
  const places = new Map(list.map(({ id }, i) => [id, i]));
  let at = order.findIndex(({ id }) => id === thing.id);
  while (--at >= 0 && !places.has(order[at]?.id ?? ""));
  list.splice((places.get(order[at]?.id ?? "") ?? -1) + 1, 0, thing);
}

function withFields<T extends object>(before: T, after: T, now: T): T {
  if (now === before) return after;
  if (after === before) return now;
  const [was, will] = [before as Fields, after as Fields];
  const changed = new Set(
    Object.keys({ ...was, ...will }).filter((key) => key !== "items" && !same(was[key], will[key])),
  );
  for (const keys of TOGETHER) {
    if (keys.some((key) => changed.has(key))) for (const key of keys) changed.add(key);
  }
  if (changed.size === 0) return now;
  const result: Fields = { ...(now as Fields) };
  for (const key of changed) {
    const bound = BOUND.get(key);
    if (bound && !changed.has(bound) && result[bound] !== will[bound]) continue;
    const [from, to, is] = [was[key], will[key], result[key]];
    if (OPEN.includes(key) && from && to && is) result[key] = withFields(from, to, is);
    else if (key in will) result[key] = to;
    else delete result[key];
  }
  return result as T;
}
