import { hull, type Outline, type Point } from "../geometry/outline";
import { overhangs } from "../geometry/overhangs";
import { heldArea, LEAST_HOLD, NEAR, touching } from "./footing";
import { flatsAround } from "./hull";
import type { Quaternion } from "./records";
import type { Shape } from "./shape";
import { after, matrixOf, STRAIGHT, turnTo, yawTurn } from "./turn";
import { dot, sum, times, unit, type Vector } from "./vectors";

/** The most flat areas that are tried. */
const MOST = 24;
/** A part stays as its file has it unless another way costs this much less. */
const BETTER = 0.9;

// What a way of lying costs is told in mm² of overhang. Lengths and areas go by the part's surface,
// so that a part twice as large lies the same way.

/** For each mm of height, times the square root of the surface. */
const HEIGHT = 0.1;
/** Where less of the surface than the first touches the plate, the second is lost with the last of it. */
const [HOLD, LOOSE] = [0.02, 0.05];
/** What one loses that stands on mere corners, which come off the plate. */
const BARE = 0.5;
/** A part that falls when tilted by fewer degrees; and what one loses that falls by itself. */
const [FIRM, SHAKY] = [15, 0.2];

const DOWN: Vector = [0, 0, -1];

/** The turn at which a part prints best: on a flat area, with little in the air, low and firm. */
export function bestTurn(mesh: Shape): Quaternion {
  const flats = flatsAround(mesh.points).filter(({ normal }) => dot(normal, DOWN) < 0.9999);
  let best = DOWN;
  let least = BETTER * costOf(mesh, DOWN);
  for (const { normal } of flats.slice(0, MOST)) {
    const cost = costOf(mesh, normal);
    if (cost >= least) continue;
    least = cost;
    best = normal;
  }
  return best === DOWN ? STRAIGHT : squared(mesh, turnTo(exactly(mesh, best), DOWN));
}

/** The direction in which the surface that touches the plate faces, where there is any. */
function exactly(mesh: Shape, down: Vector): Vector {
  const { normals } = mesh.facets;
  const { lowest } = footOf(mesh, down, turnTo(down, DOWN));
  const ways = touching(mesh, down, lowest).map((triangle): Vector => {
    const [x = 0, y = 0, z = 0] = normals.subarray(3 * triangle, 3 * triangle + 3);
    return times([x, y, z], mesh.solid.areas[triangle] as number);
  });
  return ways.length > 0 ? unit(sum(...ways)) : down;
}

/** The same face down, square to the plate and turned as little as that takes. */
function squared(mesh: Shape, turn: Quaternion): Quaternion {
  const yaw = mesh.square(turn);
  return [0, 90, 180, 270]
    .map((quarter) => after(turn, yawTurn(yaw + quarter)))
    .reduce((a, b) => (Math.abs(b.W) > Math.abs(a.W) + 1e-6 ? b : a));
}

function costOf(mesh: Shape, down: Vector): number {
  const { surface, areas } = mesh.solid;
  const turn = turnTo(down, DOWN);
  const { lowest, height, foot } = footOf(mesh, down, turn);
  const turned = { x: turn.X, y: turn.Y, z: turn.Z, w: turn.W };
  const hanging = overhangs(mesh.facets, turned, lowest).reduce((sum, triangle) => {
    return sum + (areas[triangle] as number);
  }, 0);
  const held = heldArea(mesh, down, lowest);
  const loose = Math.max(0, 1 - held / (HOLD * surface));
  const bare = Math.max(0, 1 - held / (LEAST_HOLD * surface));
  const shaky = Math.max(0, 1 - firmness(mesh, down, turn, lowest, foot) / FIRM);
  return (
    hanging +
    HEIGHT * Math.sqrt(surface) * height +
    LOOSE * surface * loose +
    BARE * surface * bare +
    SHAKY * surface * shaky
  );
}

/** Where the part touches the plate, as an outline, and how high it stands. */
function footOf({ points }: Shape, [x, y, z]: Vector, turn: Quaternion) {
  const heights = new Float64Array(points.length / 3);
  let lowest = Number.POSITIVE_INFINITY;
  let highest = Number.NEGATIVE_INFINITY;
  for (let i = 0, o = 0; i < heights.length; i++, o += 3) {
    const down =
      x * (points[o] as number) + y * (points[o + 1] as number) + z * (points[o + 2] as number);
    heights[i] = -down;
    if (-down < lowest) lowest = -down;
    if (-down > highest) highest = -down;
  }
  const above = aboveOf(turn);
  const foot: Point[] = [];
  for (const [i, height] of heights.entries()) {
    if (height > lowest + NEAR) continue;
    foot.push(
      above(points[3 * i] as number, points[3 * i + 1] as number, points[3 * i + 2] as number),
    );
  }
  return { lowest, height: highest - lowest, foot: hull(foot) };
}

/** Where points are seen from above once they are turned. */
function aboveOf(turn: Quaternion): (x: number, y: number, z: number) => Point {
  const [xx, xy, xz, yx, yy, yz] = matrixOf(turn);
  return (x, y, z) => [xx * x + xy * y + xz * z, yx * x + yy * y + yz * z];
}

/** By how many degrees it can be tilted before it falls. */
function firmness(
  { solid }: Shape,
  down: Vector,
  turn: Quaternion,
  lowest: number,
  foot: Outline,
): number {
  if (foot.length < 3) return 0;
  const [x, y] = aboveOf(turn)(...solid.middle);
  const height = -dot(down, solid.middle) - lowest;
  const inside = foot.map(([ax, ay], i) => {
    const [bx, by] = foot[(i + 1) % foot.length] as Point;
    return ((bx - ax) * (y - ay) - (by - ay) * (x - ax)) / Math.hypot(bx - ax, by - ay);
  });
  return (Math.atan2(Math.min(...inside), height) * 180) / Math.PI;
}
