// The layout engine as the pages have it: where parts go, what cannot print where it lies, and
// where marks are cut.
import { create } from "@bufbuild/protobuf";
import { engineBed, engineItem, lyingOn } from "../../engine/bed-records";
import { check } from "../../engine/check";
import { put } from "../../engine/layouts";
import { marks } from "../../engine/marks/marks";
import { Meshes } from "../../engine/meshes";
import type { Checked, EngineMark, Place, Rectangle } from "../../engine/records";
import { type Bed, type BedItem, PlacementSchema } from "../../protocol";
import type { Room } from "./plates";

/** Files by their hashes. */
export type Files = ReadonlyMap<string, Uint8Array>;

/** Has the engine read the meshes of these parts. */
export function meshesOf(items: readonly BedItem[], files: Files): Meshes {
  const meshes = new Meshes();
  for (const { name, previewSha256: key } of items) {
    const bytes = files.get(key);
    if (!bytes) throw new Error(`${name} has no shape that could be printed`);
    if (meshes.missing([key]).length > 0) meshes.take(key, bytes);
  }
  return meshes;
}

export const placementAt = ({ x, y, yaw }: Place) =>
  create(PlacementSchema, { x, y, yawDegrees: yaw });

/** The bed with a place for each part that had none; fails when there is no room for one. */
export function laidOut(bed: Bed, meshes: Meshes): Bed {
  if (bed.items.every(({ placement }) => placement)) return bed;
  const { set } = put({ set: { beds: [engineBed(bed)] }, bed: bed.id, items: [] }, meshes);
  // What has no room comes onto plates of its own.
  const laid = set.beds.find(({ id }) => id === bed.id);
  const places = new Map(laid?.items.map(({ id, place }) => [id, place]));
  const items = bed.items.map((item) => {
    const place = places.get(item.id);
    if (!place) throw new Error(`${item.name} has no room left on the plate`);
    return item.placement ? item : { ...item, placement: placementAt(place) };
  });
  return { ...bed, items };
}

/** Why parts cannot print where they lie on a printer's plate, and where prime towers go. */
export function problemsOn(
  bed: Bed,
  { width, depth, height, keepOut }: Omit<Room, "model" | "pace">,
  meshes: Meshes,
): Required<Pick<Checked, "problems" | "towers">> {
  const lying = lyingOn(engineBed(bed));
  const room = { w: width, h: depth, z: height, keepOut };
  const { problems = {}, towers = {} } = check({ set: { beds: [{ ...lying, room }] } }, meshes);
  return { problems, towers };
}

/** The first of them in a sentence, if there is any, and the bed's own tower. */
export function checked(
  bed: Bed,
  room: Room,
  meshes: Meshes,
): { problem: string; tower: Rectangle | undefined } {
  const { problems, towers } = problemsOn(bed, room, meshes);
  const wrong = bed.items.find(({ id }) => problems[id]);
  return { problem: wrong ? `${wrong.name} ${problems[wrong.id]}` : "", tower: towers[bed.id] };
}

/** By part: what is cut into it, and where. */
export const marksOn = (items: readonly BedItem[], meshes: Meshes): Record<string, EngineMark[]> =>
  marks({ items: items.map((item) => engineItem(item)) }, meshes).marks;
