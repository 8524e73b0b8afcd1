import { Vector3 } from "three";
import type { PlateLabel } from "./records";
import type { Stage } from "./stage";

/** Where several plates are labelled: at the middle of each front edge, as far as it is in sight. */
export function platesLabels({ slots, view }: Stage): PlateLabel[] {
  if (slots.length < 2) return [];
  const { clientWidth: width, clientHeight: height } = view.host;
  if (width === 0 || height === 0) return [];
  return slots.flatMap(({ id, name, parts, at, shape }) => {
    const seen = new Vector3(at.x + shape.width / 2, at.y, 0).project(view.camera);
    const x = Math.round(((seen.x + 1) / 2) * width);
    const y = Math.round(((1 - seen.y) / 2) * height);
    const isSeen = seen.z < 1 && x >= 0 && x <= width && y >= 0 && y <= height;
    return isSeen ? [{ id, name, parts, x, y }] : [];
  });
}
