import { type Quaternion, Vector3 } from "three";
import { squareYaw } from "../../../geometry/outline";
import { laidOn, normalYaw, round, turnOf } from "../../../geometry/turns";
import type { PartView } from "./part-view";
import type { PlaceChange } from "./records";

/** Where a part stands as it is drawn now. */
export function placeOf({ id, plate, shape: { x, y, yaw } }: PartView): PlaceChange {
  return { id, plate, x, y, yaw };
}

/** The part turned on about the vertical, around its own middle. */
export function turnedBy(view: PartView, degrees: number): PlaceChange {
  const { rotation, yaw } = view.shape;
  return inPlace(view, rotation, normalYaw(yaw + degrees));
}

/** The part laid on the face of a triangle, its sides along the plate's. */
export function laidOnFace(view: PartView, triangle: number): PlaceChange | undefined {
  if (!view.part || triangle < 0) return undefined;
  const normal = new Vector3().fromArray(view.part.normals, 3 * triangle);
  const rotation = laidOn(view.turn, normal);
  const yaw = normalYaw(squareYaw(view.footprintAt(rotation).outline));
  return { ...inPlace(view, rotation, yaw), rotation };
}

function inPlace(view: PartView, rotation: Quaternion, yaw: number): PlaceChange {
  const { x, y } = view.keepMiddle(turnOf(rotation, yaw));
  return { id: view.id, plate: view.plate, x: round(x), y: round(y), yaw };
}
