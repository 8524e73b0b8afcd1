import { create } from "@bufbuild/protobuf";
import type { EngineMark, LaidBed, LaidItem, MarkFrame, Quaternion } from "../../../engine/records";
import {
  type Bed,
  type BedItem,
  type MarkPlace,
  MarkPlaceSchema,
  PlacementSchema,
  type Rotation,
  RotationSchema,
} from "../../../protocol";
import { keep } from "../../server/compare";
import { plateLike } from "../edits/plate-like";

/** A mark as the engine placed it. */
export interface ItemMark {
  /** Empty for the engraved id's mark; "version" or "codes"; else the text mark's. */
  id: string;
  uid: boolean;
  text: string;
  /** None where no face has room for it: then it is neither cut nor drawn. */
  place?: MarkPlace;
  /** Its box in mm. */
  width: number;
  height: number;
  /** Follows "On the ". */
  face: string;
  problem: string;
}

export function placeOf({ Origin, U, Normal, CapHeight }: MarkFrame): MarkPlace {
  return create(MarkPlaceSchema, {
    x: Origin.X,
    y: Origin.Y,
    z: Origin.Z,
    uX: U.X,
    uY: U.Y,
    uZ: U.Z,
    normalX: Normal.X,
    normalY: Normal.Y,
    normalZ: Normal.Z,
    capHeight: CapHeight,
  });
}

export const rotationFrom = ({ X: x, Y: y, Z: z, W: w }: Quaternion): Rotation =>
  create(RotationSchema, { x, y, z, w });

export function itemMark(mark: EngineMark): ItemMark {
  const { id = "", uid = false, text = "", place, width = 0, height = 0 } = mark;
  const { face = "", problem = "" } = mark;
  return { id, uid, text, place: place && placeOf(place), width, height, face, problem };
}

/**
 * The set's plates as the engine laid them; a plate or part that it leaves out is gone. What it left
 * where it was stays the very same record.
 */
export function back(laid: LaidBed[], plates: Bed[], adding: BedItem[] = []): Bed[] {
  const known = new Map(plates.map((plate) => [plate.id, plate]));
  const items = new Map(
    [...plates.flatMap((plate) => plate.items), ...adding].map((item) => [item.id, item]),
  );
  const beds = laid.map((bed) => ({
    ...(known.get(bed.id) ?? newPlate(known.get(bed.like ?? ""))),
    items: bed.items.flatMap((it) => laidOut(items.get(it.id), it)),
  }));
  return keep(plates, beds);
}

function newPlate(like: Bed | undefined): Bed {
  if (!like) throw new Error("The layout engine made a plate like none of the set.");
  return plateLike(like);
}

/** The part as it lies then. One that was never turned needs no turn that leaves it as it is. */
export function turned(item: BedItem, rotation: Rotation | undefined): BedItem {
  if (!rotation) return item;
  const { x, y, z } = rotation;
  return item.rotation || x || y || z ? { ...item, rotation } : item;
}

function laidOut(item: BedItem | undefined, { place, rotation }: LaidItem): BedItem[] {
  if (!item) return [];
  const placement =
    place && create(PlacementSchema, { x: place.x, y: place.y, yawDegrees: place.yaw });
  const lying = turned(item, rotation && rotationFrom(rotation));
  return [placement ? { ...lying, placement } : lying];
}
