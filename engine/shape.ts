import type { Facets } from "../geometry/overhangs";
import type { Quaternion } from "./records";
import type { Solid } from "./solid";

/** What of a part's mesh tells how it lies best. */
export interface Shape {
  readonly facets: Facets;
  /** Its corners, each once. */
  readonly points: Float32Array;
  readonly solid: Solid;
  /** The yaw at which it lies square to its plate. */
  square(turn: Quaternion): number;
}
