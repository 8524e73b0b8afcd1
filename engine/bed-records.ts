import { type Bed, type BedItem, BedState, type MarkPlace, type Rotation } from "../protocol";
import { linesOf } from "../rules/registry-lines";
import type {
  CheckedBed,
  EngineBed,
  EngineItem,
  EngineLine,
  MarkFrame,
  Quaternion,
  Rectangle,
} from "./records";
import { STRAIGHT } from "./turn";

/** In mm; used where the printers' plate is not known. */
const USUAL_SIDE = 256;

interface CheckItem {
  id: string;
  mesh: string;
  name: string;
  rotation: Pick<Rotation, "x" | "y" | "z" | "w">;
  x: number;
  y: number;
  yaw: number;
  color: string;
  /** It gets supports, of which the engine is not told. */
  supported: boolean;
}

/** A plate as it is shown now, with what is being dragged. */
export interface CheckPlate {
  id: string;
  width: number;
  depth: number;
  /** 0 when it is not known. */
  height: number;
  keepOut: Rectangle[];
  gap: number;
  items: CheckItem[];
}

function frameOf(place: MarkPlace): MarkFrame {
  return {
    Origin: { X: place.x, Y: place.y, Z: place.z },
    U: { X: place.uX, Y: place.uY, Z: place.uZ },
    Normal: { X: place.normalX, Y: place.normalY, Z: place.normalZ },
    CapHeight: place.capHeight,
  };
}

const quaternion = ({ x, y, z, w }: CheckItem["rotation"]): Quaternion => ({
  X: x,
  Y: y,
  Z: z,
  W: w,
});

function rotationOf({ rotation }: BedItem): Quaternion | undefined {
  if (!rotation) return undefined;
  const { x, y, z, w } = rotation;
  return x || y || z || w ? quaternion(rotation) : undefined;
}

const placed = (place: MarkPlace | undefined) => place && frameOf(place);

function lineFor(line: ReturnType<typeof linesOf>["version"]): EngineLine | undefined {
  return line && { text: line.text, apart: line.apart, place: placed(line.place) };
}

// What is undefined here is left out of the JSON text.

/** A part whose record does not name its mesh needs to have it named. */
export function engineItem(item: BedItem, mesh = item.previewSha256): EngineItem {
  const { placement } = item;
  const { version, codes } = linesOf(item);
  return {
    id: item.id,
    part: item.entryId,
    mesh,
    name: item.name,
    rotation: rotationOf(item),
    place: placement && { x: placement.x, y: placement.y, yaw: placement.yawDegrees },
    color: item.color || undefined,
    marks: {
      engrave: item.engrave,
      uid: item.uid,
      text: item.engraveText,
      place: placed(item.engravePlace),
      choice: item.engraveChoice,
      depth: item.engraveDepth,
      version: lineFor(version),
      codes: lineFor(codes),
      textMarks: item.textMarks.map(({ id, text, place }) => ({ id, text, place: placed(place) })),
    },
  };
}

/** With `pool`, the plate's parts may go to any other, whatever its state. */
export function engineBed(
  bed: Bed,
  pool = false,
  meshOf = ({ previewSha256 }: BedItem) => previewSha256,
): EngineBed {
  const { plate, settings } = bed;
  return {
    id: bed.id,
    room: {
      w: plate?.width || USUAL_SIDE,
      h: plate?.depth || USUAL_SIDE,
      keepOut: plate?.keepOut.map(rectangle),
      several: (plate?.models.length ?? 0) > 1,
    },
    gap: settings?.partGap || undefined,
    brim: plate?.brim || undefined,
    color: settings?.color || undefined,
    held: pool || bed.state === BedState.HELD,
    items: bed.items.map((item) => engineItem(item, meshOf(item))),
  };
}

/** The parts that lie on a plate, for a check of where they are. */
export function lyingOn({ id, room, gap, color = "", items }: EngineBed): CheckedBed {
  return {
    id,
    room: { w: room.w, h: room.h, keepOut: room.keepOut ?? [] },
    gap,
    items: items.flatMap(({ id, mesh, name, place, rotation = STRAIGHT, ...item }) =>
      place && mesh ? { id, mesh, name, rotation, place, color: item.color ?? color } : [],
    ),
  };
}

const rectangle = ({ x0, y0, x1, y1 }: Rectangle): Rectangle => ({ x0, y0, x1, y1 });

export function checkedBed(plate: CheckPlate): CheckedBed {
  return {
    id: plate.id,
    room: {
      w: plate.width,
      h: plate.depth,
      z: plate.height || undefined,
      keepOut: plate.keepOut.map(rectangle),
    },
    gap: plate.gap || undefined,
    items: plate.items.map(({ id, mesh, name, rotation, x, y, yaw, color }) => ({
      id,
      mesh,
      name,
      rotation: quaternion(rotation),
      place: { x, y, yaw },
      color,
    })),
  };
}
