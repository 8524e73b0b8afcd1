/*
 * Lays parts out by counting instead of by geometry, so that results can be foretold. Placing goes
 * through one helper that fills plates in order and appends new ones, and arranging, turning and
 * adding parts all build on it. Plates passed in are copied, not changed. The shared pace object
 * lets a test hold back an answer.
 */
import { create } from "@bufbuild/protobuf";
import {
  type Bed,
  type BedItem,
  BedState,
  PlacementSchema,
  RotationSchema,
} from "../../../protocol";
import { plateLike } from "../edits/plate-like";
import type { arrange as arrangeByEngine, Layout } from "./layouts";

// For tests, in place of `layouts`: parts lie in a row, ten millimetres apart, and a plate
// holds no more than a few.

export const MOST = 6;

/** Awaited before each answer. */
export const pace = { wait: async () => {} };

const at = (item: BedItem, x: number): BedItem => ({
  ...item,
  placement: create(PlacementSchema, { x }),
});

/** The plates with parts put on the first that have room, and on new ones. */
function filled(plates: Bed[], like: Bed, items: BedItem[]): Bed[] {
  const result = [...plates];
  for (const item of items) {
    let i = result.findIndex((plate) => plate.items.length < MOST);
    // push returns the new length, so one less is the index of the plate just added.
    if (i < 0) i = result.push(plateLike(like)) - 1;
    const plate = result[i] ?? like;
    result[i] = { ...plate, items: [...plate.items, at(item, 10 * plate.items.length)] };
  }
  return result;
}

const layout = (plates: Bed[]): Layout => ({ plates, note: "", closer: 0 });

export const arrange: typeof arrangeByEngine = async (
  plates,
  bed,
  ids = [],
  { byPart = false, every = false, pool = false } = {},
) => {
  await pace.wait();
  const isFree = ({ state }: Bed) => pool || state === BedState.HELD;
  const on = plates.find(({ id }) => id === bed);
  // Lays out one plate. Parts not named in ids keep their place, but those past the sixth move on
  // whether named or not: of eight parts, six stay and two go to later free plates or new ones.
  if (on && !every && !byPart) {
    const items = on.items.map((it, i) =>
      ids.length === 0 || ids.includes(it.id) ? at(it, 10 * i) : it,
    );
    const after = plates.slice(plates.indexOf(on) + 1).filter(isFree);
    const others = filled(after, on, items.slice(MOST));
    const laid = [{ ...on, items: items.slice(0, MOST) }, ...others];
    const now = new Map(laid.map((plate) => [plate.id, plate]));
    // Known plates keep their position. filled only appends, so whatever lies beyond the length of
    // after is new and goes last.
    return layout([
      ...plates.map((plate) => now.get(plate.id) ?? plate),
      ...others.slice(after.length),
    ]);
  }
  // Repacks all free plates together, also when no plate has the id given.
  const free = plates.filter(isFree);
  const [first] = free;
  if (!first) return layout(plates);
  const empty = free.map((plate) => ({ ...plate, items: [] }));
  const laid = filled(
    empty,
    first,
    free.flatMap(({ items }) => items),
  );
  // Eight parts from three free plates come to six and two, and the third plate is dropped. The
  // first stays even when empty, so a plate is left.
  const used = laid.filter(({ items }, i) => i === 0 || items.length > 0);
  return layout([...plates.filter((plate) => !isFree(plate)), ...used]);
};

export async function orient(plates: Bed[], bed: string, ids: string[] = []): Promise<Layout> {
  const rotation = create(RotationSchema, { x: 1 });
  const turned = (item: BedItem) =>
    ids.length === 0 || ids.includes(item.id) ? { ...item, rotation } : item;
  return arrange(
    plates.map((plate) =>
      plate.id === bed ? { ...plate, items: plate.items.map(turned) } : plate,
    ),
    bed,
    ids,
  );
}

/**
 * Fills from the given plate onwards, never an earlier one, and rejects when there is no plate
 * with that id.
 */
export async function put(plates: Bed[], bed: string, items: BedItem[]): Promise<Layout> {
  await pace.wait();
  const at = plates.findIndex(({ id }) => id === bed);
  const on = plates[at];
  if (!on) throw new Error("There is no such plate");
  return layout([...plates.slice(0, at), ...filled(plates.slice(at), on, items)]);
}

/**
 * A part is misplaced left of zero or at the same x as another on its plate. One without a
 * placement counts as lying at 0, but does not itself crowd others.
 */
export async function misplaced(plates: Bed[]): Promise<Set<string>> {
  const crowded = plates.flatMap(({ items }) =>
    items.filter((a) => {
      const { x = 0 } = a.placement ?? {};
      return x < 0 || items.some((b) => a !== b && x === b.placement?.x);
    }),
  );
  return new Set(crowded.map(({ id }) => id));
}

export function warm(): void {}

/**
 * The empty map means that no part has a best face.
 */
export async function bestFaces(): Promise<Map<string, undefined>> {
  await pace.wait();
  return new Map();
}
