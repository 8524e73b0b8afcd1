import { bounds, turned } from "../geometry/outline";
import type { Mesh } from "./mesh";
import type { Piece } from "./pack";
import type { EngineBed, EngineItem, Quaternion } from "./records";
import type { Stance } from "./stance";
import { STRAIGHT } from "./turn";

/** Degrees from one turn tried to the next, for parts that fit only askew. */
const STEP = 1;

/** A part that looks for a place in rooms of about this size, rather turned by `yaw`. */
export function pieceOf(
  { id, rotation = STRAIGHT }: EngineItem,
  mesh: Mesh,
  color: string,
  room: EngineBed["room"],
  brim = 0,
  yaw = mesh.square(rotation),
): Piece {
  const [across, back] = [room.w - 2 * brim, room.h - 2 * brim];
  const fits = ({ shadow: { width, depth } }: Stance) => width <= across && depth <= back;
  let stances = [0, 90, 180, 270].map((turn) => mesh.stance(rotation, withinHalf(yaw + turn)));
  if (!stances.some(fits)) {
    // One corner may have to stay clear, so from either to the one across.
    const askew = [0, 90].flatMap((from) => askewYaw(mesh, rotation, from, across, back) ?? []);
    if (askew.length > 0) stances = askew.map((yaw) => mesh.stance(rotation, yaw));
  }
  const [first] = stances as [Stance];
  return { id, color, stances: distinct(stances), area: first.shadow.cells.count() };
}

/** Above -180 and at most 180. */
function withinHalf(degrees: number): number {
  return degrees > 180 ? degrees - 360 : degrees;
}

/** The turn within 90 degrees from one on at which a long part fits best from corner to corner. */
function askewYaw(
  mesh: Mesh,
  rotation: Quaternion,
  from: number,
  across: number,
  back: number,
): number | undefined {
  const outline = mesh.outline(rotation);
  let best: number | undefined;
  let least = 1;
  for (let yaw = from; yaw < from + 90; yaw += STEP) {
    const { x0, y0, x1, y1 } = bounds(turned(outline, yaw));
    const filled = Math.max((x1 - x0) / across, (y1 - y0) / back);
    if (filled >= least) continue;
    least = filled;
    best = yaw;
  }
  return best;
}

/** A square looks the same at each quarter: it need not be tried again. */
function distinct(stances: Stance[]): Stance[] {
  const seen = new Set<string>();
  return stances.filter(({ shadow: { cells } }) => {
    const look = `${cells.width}:${cells.bits.join()}`;
    if (seen.has(look)) return false;
    seen.add(look);
    return true;
  });
}
