import { grouped } from "./grouped";
import { LaidSet } from "./laid-set";
import type { Meshes } from "./meshes";
import { kindOf } from "./pieces";
import type { EngineBed, Laid, Operations } from "./records";

/** Rooms between parts, in mm, that may save a plate. */
const CLOSER = [2, 1];

/** Lays out the named parts of a plate around its others, or all of it; or those of every plate. */
export function arrange(asks: Operations["arrange"]["asks"], meshes: Meshes): Laid {
  const { beds } = asks.set;
  const set = new LaidSet(beds, meshes);
  const bed = bedIn(beds, asks.bed);
  const together = asks.every || asks.byPart;
  const on = together ? beds.filter(({ held }) => held) : [bed];
  const items = on
    .flatMap(({ items }) => items)
    .filter(({ id }) => together || asks.ids.length === 0 || asks.ids.includes(id));
  if (items.length === 0) return { set: { beds: set.finish() } };
  set.take(items);
  let closer: number | undefined;
  if (asks.byPart) {
    for (const copies of grouped(items, kindOf).values()) set.lay(copies, set.empty(on), on.at(-1));
  } else {
    closer = set.layClosely(items, on, CLOSER);
  }
  if (together) set.drop(set.empty(on));
  return {
    set: { beds: set.finish() },
    ...(closer && {
      closer,
      note: `With ${closer} mm between the parts, one plate fewer would do.`,
    }),
  };
}

/** Lays parts on the faces they print best on, and finds them room again. */
export function orient(asks: Operations["orient"]["asks"], meshes: Meshes): Laid {
  const { ids, bed, set } = asks;
  const beds = set.beds.map((one) => ({
    ...one,
    items: one.items.map((item) =>
      one.id === bed && (ids.length === 0 || ids.includes(item.id))
        ? { ...item, rotation: meshes.get(item.mesh).best }
        : item,
    ),
  }));
  return arrange({ set: { beds }, bed, ids, byPart: false, every: false }, meshes);
}

/** Puts new parts on a plate, around what is there; what has no room fills the plates after it. */
export function put(asks: Operations["put"]["asks"], meshes: Meshes): Laid {
  const set = new LaidSet(asks.set.beds, meshes);
  if (asks.items.length > 0) set.layOn(bedIn(asks.set.beds, asks.bed), asks.items);
  return { set: { beds: set.finish() } };
}

function bedIn(beds: EngineBed[], id: string): EngineBed {
  const bed = beds.find((bed) => bed.id === id);
  if (!bed) throw new Error("The plate to lay out is not there.");
  return bed;
}
