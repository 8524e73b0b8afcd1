// The layout engine as the pages have it: where parts go, what cannot print where it lies, and
// where marks are cut.
import { create } from "@bufbuild/protobuf";
import type { EngineMark, Rectangle } from "../../../pages/editor/engine/records";
import { engineBed, engineItem } from "../../../pages/editor/engine/to-engine";
import { type Bed, type BedItem, PlacementSchema } from "../../../protocol";
import { check } from "../../engine/check";
import { put } from "../../engine/layouts";
import { marks } from "../../engine/marks/marks";
import { Meshes } from "../../engine/meshes";
import { STRAIGHT } from "../../engine/turn";
import { once } from "../once";
import type { Quarn } from "../quarn";

const meshesOf = once(() => new Meshes());

/** Has the engine read the meshes of these parts. */
async function meshesFor(quarn: Quarn, items: readonly BedItem[]): Promise<Meshes> {
  const meshes = meshesOf(quarn);
  for (const { name, previewSha256: key } of items) {
    if (!key) throw new Error(`${name} has no shape that could be printed`);
    if (meshes.missing([key]).length === 0) continue;
    const problem = meshes.take(key, await quarn.blobs.read(key));
    if (problem) throw new Error(`${name} cannot be printed: ${problem}`);
  }
  meshes.trim(items.map(({ previewSha256 }) => previewSha256));
  return meshes;
}

/** The bed with a place for each part that had none; fails when there is no room for one. */
export async function laidOut(quarn: Quarn, bed: Bed): Promise<Bed> {
  const loose = bed.items.filter(({ placement }) => !placement);
  if (loose.length === 0) return bed;
  const meshes = await meshesFor(quarn, bed.items);
  const { set } = put({ set: { beds: [engineBed(bed)] }, bed: bed.id, items: [] }, meshes);
  // What has no room comes onto plates of its own.
  const laid = set.beds.find(({ id }) => id === bed.id);
  const places = new Map(laid?.items.map(({ id, place }) => [id, place]));
  const items = bed.items.map((item) => {
    const place = places.get(item.id);
    if (!place) throw new Error(`${item.name} has no room left on the plate`);
    const placement = create(PlacementSchema, { x: place.x, y: place.y, yawDegrees: place.yaw });
    return item.placement ? item : { ...item, placement };
  });
  return { ...bed, items };
}

/** Why the bed cannot print as it lies, in a sentence if it cannot, and where its prime tower goes. */
export async function checked(
  quarn: Quarn,
  bed: Bed,
): Promise<{ problem: string; tower: Rectangle | undefined }> {
  const meshes = await meshesFor(quarn, bed.items);
  const { room, gap, color, items } = engineBed(bed);
  const lying = items.map(({ id, mesh, name, rotation = STRAIGHT, place, ...item }) => ({
    ...{ id, mesh, name, rotation, color: item.color ?? color ?? "" },
    place: place ?? { x: 0, y: 0, yaw: 0 },
  }));
  const space = { w: room.w, h: room.h, z: bed.plate?.height, keepOut: room.keepOut ?? [] };
  const { problems = {}, towers = {} } = check(
    { set: { beds: [{ id: bed.id, room: space, gap, items: lying }] } },
    meshes,
  );
  const wrong = bed.items.find(({ id }) => problems[id]);
  return { problem: wrong ? `${wrong.name} ${problems[wrong.id]}` : "", tower: towers[bed.id] };
}

/** By part: what is cut into it, and where. */
export async function marksOn(
  quarn: Quarn,
  items: readonly BedItem[],
): Promise<Record<string, EngineMark[]>> {
  const meshes = await meshesFor(quarn, items);
  return marks({ items: items.map(engineItem) }, meshes).marks;
}
