import type { Facets } from "../geometry/overhangs";
import type { Quaternion } from "./records";
import type { Solid } from "./solid";
import type { Vector } from "./vectors";

/** What of a part's mesh tells how it lies best, and whether it can be printed. */
export interface Shape {
  /** Why its file is no use; empty when it is. */
  readonly damage: string;
  /** As its file has it, in mm. */
  readonly size: Vector;
  /** How long the edges are at which its surface ends. */
  readonly rim: number;
  readonly facets: Facets;
  /** Its corners, each once. */
  readonly points: Float32Array;
  readonly solid: Solid;
  /** The yaw at which it lies square to its plate. */
  square(turn: Quaternion): number;
}
