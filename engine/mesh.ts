import { boxCorners } from "../geometry/box";
import { facesOf } from "../geometry/faces";
import { hullOf, type Outline } from "../geometry/outline";
import type { Facets } from "../geometry/overhangs";
import { bestTurn } from "./best-turn";
import { distinctPoints } from "./distinct-points";
import { faultOf, rimOf } from "./faults";
import { standsBare } from "./footing";
import type { Quaternion } from "./records";
import { type Solid, solidOf } from "./solid";
import { squareTurn } from "./square-turn";
import { Stance } from "./stance";
import { matrixOf } from "./turn";
import type { Vector } from "./vectors";

/** The most stances kept of a mesh; a drag that turns a part makes a new one at each move. */
const MOST = 48;

/** A part's shape in its own frame. */
export class Mesh {
  #facets: (Facets & { planes: Float32Array }) | undefined;
  #points: Float32Array | undefined;
  #solid: Solid | undefined;
  #best: Quaternion | undefined;
  readonly #stances = new Map<string, Stance>();
  readonly #squares = new Map<string, number>();
  readonly #outlines = new Map<string, Outline>();
  readonly #faults = new Map<string, string>();
  readonly #bare = new Map<string, boolean>();
  #size: Vector | undefined;
  #rim: number | undefined;

  /** Three corners a triangle, nine numbers; `damage` says why those of its file are no use. */
  constructor(
    readonly corners: Float32Array,
    readonly damage = "",
  ) {}

  /** As its file has it, in mm. */
  get size(): Vector {
    this.#size ??= sizeOf(this.corners);
    return this.#size;
  }

  /** How long the edges are at which its surface ends. */
  get rim(): number {
    this.#rim ??= rimOf(this.corners);
    return this.#rim;
  }

  get facets(): Facets & { planes: Float32Array } {
    this.#facets ??= { triangles: this.corners.length / 9, ...facesOf(this.corners) };
    return this.#facets;
  }

  /** Its corners, each once. */
  get points(): Float32Array {
    this.#points ??= distinctPoints(this.corners);
    return this.#points;
  }

  get solid(): Solid {
    this.#solid ??= solidOf(this.corners);
    return this.#solid;
  }

  /** The turn at which it prints best. */
  get best(): Quaternion {
    this.#best ??= bestTurn(this);
    return this.#best;
  }

  /** How it stands, turned by the rotation and then by yaw. */
  stance(rotation: Quaternion, yaw: number): Stance {
    return kept(this.#stances, rotation, yaw, () => {
      return new Stance(yaw, this.corners, matrixOf(rotation, yaw));
    });
  }

  /** The yaw at which it lies square to its plate. */
  square(rotation: Quaternion): number {
    return kept(this.#squares, rotation, 0, () => squareTurn(this.outline(rotation)));
  }

  /** What keeps it from being printed when it lies so; empty for nothing. */
  fault(rotation: Quaternion): string {
    return kept(this.#faults, rotation, 0, () => faultOf(this, rotation));
  }

  /** Whether it touches the plate only at corners or an edge. */
  standsBare(rotation: Quaternion): boolean {
    return kept(this.#bare, rotation, 0, () => standsBare(this, rotation));
  }

  /** Its convex outline, seen from above. */
  outline(rotation: Quaternion): Outline {
    return kept(this.#outlines, rotation, 0, () => this.#outline(rotation));
  }

  #outline(rotation: Quaternion): Outline {
    const [xx, xy, xz, yx, yy, yz] = matrixOf(rotation);
    const { points } = this;
    const above = new Float64Array((points.length / 3) * 2);
    for (let i = 0, o = 0; i < points.length; i += 3, o += 2) {
      const x = points[i] as number;
      const y = points[i + 1] as number;
      const z = points[i + 2] as number;
      above[o] = xx * x + xy * y + xz * z;
      above[o + 1] = yx * x + yy * y + yz * z;
    }
    return hullOf(above);
  }
}

/** The value for a turn, made when it is first asked for. */
function kept<T>(values: Map<string, T>, rotation: Quaternion, yaw: number, make: () => T): T {
  const { X, Y, Z, W } = rotation;
  const key = [X, Y, Z, W, yaw].map((number) => number.toFixed(6)).join();
  const known = values.get(key);
  if (known !== undefined) return known;
  if (values.size >= MOST) values.clear();
  const value = make();
  values.set(key, value);
  return value;
}

/** The sides of a box around corners; not numbers when any corner is none. */
export function sizeOf(corners: Float32Array): Vector {
  const least = [Infinity, Infinity, Infinity];
  const most = [-Infinity, -Infinity, -Infinity];
  for (let i = 0; i < corners.length; i++) {
    const at = corners[i] as number;
    least[i % 3] = Math.min(least[i % 3] as number, at);
    most[i % 3] = Math.max(most[i % 3] as number, at);
  }
  const [x = 0, y = 0, z = 0] = most.map((end, axis) => end - (least[axis] as number));
  return [x, y, z];
}

/** What a part without a mesh counts as, or with a damaged one: a cube of 10 mm. */
export const cube = (damage?: string): Mesh => new Mesh(boxCorners(10, 10, 10), damage);
