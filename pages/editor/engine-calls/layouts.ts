import { engineBed, engineItem, lyingOn } from "../../../engine/bed-records";
import type { Laid } from "../../../engine/records";
import type { Bed, BedItem, Rotation } from "../../../protocol";
import { back, rotationFrom } from "./from-engine";
import { meshOf, roomOf, shapeOf } from "./meshes";
import { run } from "./run";

/** Plates as a layout leaves them. */
export interface Layout {
  plates: Bed[];
  /** Says that a plate fewer would do; empty when there is nothing to say. */
  note: string;
  /** The room between parts, in mm, with which it would; 0 for none. */
  closer: number;
}

interface ArrangeOptions {
  /** Each part with its copies gets plates of its own. */
  byPart?: boolean;
  /** All plates not yet queued are used, as few as hold their parts. */
  every?: boolean;
  /** Plates are used whatever their state. */
  pool?: boolean;
}

const setOf = (plates: Bed[], pool = false) => ({
  beds: plates.map((plate) => engineBed(plate, pool, meshOf)),
});

const partsOn = (plates: Bed[]) => plates.flatMap(({ items }) => items);

const layout = ({ set, note = "", closer = 0 }: Laid, plates: Bed[], adding?: BedItem[]) => ({
  plates: back(set.beds, plates, adding),
  note,
  closer,
});

/** Lays out the named parts of plate `bed` around its others, or all of it when none is named. */
export async function arrange(
  plates: Bed[],
  bed: string,
  ids: string[] = [],
  { byPart = false, every = false, pool = false }: ArrangeOptions = {},
): Promise<Layout> {
  const set = setOf(plates, pool);
  const needed = partsOn(plates).map(roomOf);
  const { laid } = await run({ op: "arrange", set, bed, ids, byPart, every }, needed);
  return layout(laid, plates);
}

/** Lays parts on the faces they print best on, and finds them room again. */
export async function orient(plates: Bed[], bed: string, ids: string[] = []): Promise<Layout> {
  const isTurned = (plate: Bed, { id }: BedItem) =>
    plate.id === bed && (ids.length === 0 || ids.includes(id));
  const needed = plates.flatMap((plate) =>
    plate.items.map((item) => (isTurned(plate, item) ? shapeOf(item) : roomOf(item))),
  );
  const { laid } = await run({ op: "orient", set: setOf(plates), bed, ids }, needed);
  return layout(laid, plates);
}

/** Puts new parts where there is room. */
export async function put(plates: Bed[], bed: string, items: BedItem[]): Promise<Layout> {
  const { laid } = await run(
    {
      op: "put",
      set: setOf(plates),
      bed,
      items: items.map((item) => engineItem(item, meshOf(item))),
    },
    [...partsOn(plates), ...items].map(roomOf),
  );
  return layout(laid, plates, items);
}

/** The parts that lie on another one, or where none may, though they could be printed elsewhere. */
export async function misplaced(plates: Bed[]): Promise<Set<string>> {
  const beds = setOf(plates).beds.map(lyingOn);
  const { checked } = await run({ op: "check", set: { beds } }, partsOn(plates).map(roomOf));
  const { problems = {}, unfit = [] } = checked;
  return new Set(Object.keys(problems).filter((id) => !unfit.includes(id)));
}

/** Has the engine read the plates' meshes ahead of the first layout. */
export function warm(plates: Bed[]): void {
  run({ op: "warm", set: setOf(plates) }, partsOn(plates).map(roomOf)).catch(() => {});
}

/** By part: how it prints best, or none where it should stay as it is. */
export async function bestFaces(items: BedItem[]): Promise<Map<string, Rotation | undefined>> {
  const keys = [...new Set(items.map(meshOf))].filter(Boolean);
  const { faces = {} } = await run({ op: "faces", keys }, items.map(shapeOf));
  return new Map(
    items.map((item) => {
      const face = faces[meshOf(item)];
      return [item.id, face && rotationFrom(face)];
    }),
  );
}
