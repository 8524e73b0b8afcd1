import { engineItem } from "../../../engine/bed-records";
import type { BedItem, MarkPlace } from "../../../protocol";
import { type ItemMark, itemMark, placeOf } from "./from-engine";
import { meshOf, roomOf, shapeOf } from "./meshes";
import { run } from "./run";

export type Point = { x: number; y: number; z: number };

const forEngine = (item: BedItem) => engineItem(item, meshOf(item));

const vector = ({ x, y, z }: Point) => ({ X: x, Y: y, Z: z });

/** By part: its marks where the engine places them; none for one whose mesh is not to be had now. */
export async function marksOf(items: BedItem[]): Promise<Map<string, ItemMark[]>> {
  const { marks = {}, unread } = await run(
    { op: "marks", items: items.map(forEngine) },
    items.map(roomOf),
    "marks",
  );
  const read = items.filter((item) => !unread.has(meshOf(item)));
  return new Map(read.map(({ id }) => [id, (marks[id] ?? []).map(itemMark)]));
}

/**
 * The place nearest to a pressed point where its flat face has room for a mark: "" for the engraved
 * id, else "version" or "codes". Point and normal are in the part's own frame.
 */
export async function markOnFace(
  item: BedItem,
  mark: string,
  point: Point,
  normal: Point,
): Promise<MarkPlace> {
  const { place } = await run(
    {
      op: "markOnFace",
      items: [forEngine(item)],
      mark,
      point: vector(point),
      normal: vector(normal),
    },
    [shapeOf(item)],
    "marks",
  );
  return placeOf(place);
}
