import { bounds, turned } from "../geometry/outline";
import type { Bitmap } from "./bitmap";
import type { Mesh } from "./mesh";
import type { Piece } from "./pack";
import type { EngineBed, EngineItem, Quaternion } from "./records";
import type { Stance } from "./stance";
import { STRAIGHT } from "./turn";

/** Degrees from one turn tried to the next, for parts that fit only askew. */
const STEP = 1;

/** What copies of one part share. */
export const kindOf = ({ id, part, mesh }: EngineItem): string => part || mesh || id;

/** A part that looks for a place in rooms of about this size, rather turned by `yaw`. */
export function pieceOf(
  item: EngineItem,
  mesh: Mesh,
  color: string,
  room: EngineBed["room"],
  brim = 0,
  yaw = mesh.square(item.rotation ?? STRAIGHT),
): Piece {
  const { id, rotation = STRAIGHT } = item;
  const [across, back] = [room.w - 2 * brim, room.h - 2 * brim];
  let stances = [0, 90, 180, 270].map((turn) => mesh.stance(rotation, withinHalf(yaw + turn)));
  if (!stances.some((stance) => fits(stance, across, back))) {
    const askew = askewYaws(mesh, rotation, across, back);
    if (askew.length > 0) stances = askew.map((yaw) => mesh.stance(rotation, yaw));
  }
  const [first] = stances as [Stance];
  return {
    ...{ id, kind: kindOf(item), color },
    stances: distinct(stances),
    area: first.shadow.cells.count(),
  };
}

const fits = ({ shadow: { width, depth } }: Stance, across: number, back: number): boolean =>
  width <= across && depth <= back;

/** Whether a part that lies so finds no room on an empty plate, however it is turned there. */
export function isTooLarge(
  mesh: Mesh,
  rotation: Quaternion,
  yaw: number,
  { w, h }: { w: number; h: number },
): boolean {
  const turns = [yaw, mesh.square(rotation)].flatMap((yaw) => [yaw, yaw + 90]);
  return (
    !turns.some((yaw) => fits(mesh.stance(rotation, yaw), w, h)) &&
    askewYaws(mesh, rotation, w, h).length === 0
  );
}

/** Above -180 and at most 180. */
function withinHalf(degrees: number): number {
  return degrees > 180 ? degrees - 360 : degrees;
}

/**
 * The turns at which a long part fits best from either corner to the one across: one of them may have
 * to stay clear.
 */
function askewYaws(mesh: Mesh, rotation: Quaternion, across: number, back: number): number[] {
  const outline = mesh.outline(rotation);
  return [0, 90].flatMap((from) => {
    let best: number | undefined;
    let least = 1;
    for (let yaw = from; yaw < from + 90; yaw += STEP) {
      const { x0, y0, x1, y1 } = bounds(turned(outline, yaw));
      const filled = Math.max((x1 - x0) / across, (y1 - y0) / back);
      if (filled >= least) continue;
      least = filled;
      best = yaw;
    }
    return best ?? [];
  });
}

/** Of its cells: with so few others, a stance is as good as the same. */
const OTHERS = 0.03;

/** A square or a cog looks the same at each quarter: it need not be tried again. */
function distinct(stances: Stance[]): Stance[] {
  const found: Stance[] = [];
  for (const stance of stances) {
    if (!found.some((other) => isAlike(stance.solid, other.solid))) found.push(stance);
  }
  return found;
}

function isAlike(a: Bitmap, b: Bitmap): boolean {
  if (a.width !== b.width || a.height !== b.height) return false;
  return a.adding(b, 0, 0) + b.adding(a, 0, 0) <= OTHERS * a.count();
}
