import { type Facets, heightOf, isOffPlate, overhangs, type Turn, uprightOf } from "./overhangs";
import type { PartMesh } from "./part-mesh";

/** How supports are built. */
export type SupportStyle = "normal" | "tree";

/** What support one part is to have. */
export interface SupportWant {
  style: SupportStyle;
  /** The support threshold angle in degrees. */
  threshold?: number | undefined;
  /** The slicer holds up every overhang by itself. */
  automatic: boolean;
  /** Faces of the part, named by number, are painted to have support. */
  faces: boolean;
  /** Overhangs up to this height in mm are painted to have support; 0 for none. */
  below: number;
  /** Triangles painted to have support, and those painted to have none. */
  added: readonly number[];
  removed: readonly number[];
}

/** Supports asked for under a part as it lies. */
export interface SupportRequest {
  part: PartMesh;
  turn: Turn;
  /** The height of the turned part's lowest point, which is the plate's. */
  lowest: number;
  want: SupportWant;
}

/** Supports to draw, in the frame of the turned part. */
export interface SupportEstimate {
  /** Triangles, nine numbers each. */
  body: Float32Array;
  /** Line segments, six numbers each. */
  lines: Float32Array;
}

/** A painted triangle is held up when its turned normal points down by more than this. */
const DOWN = 0.05;

/** Whether any support is asked for. */
export function holds({ automatic, faces, below, added }: SupportWant): boolean {
  return automatic || faces || below > 0 || added.length > 0;
}

/** The triangles to hold up. Painted to have none wins over everything else. */
export function heldTriangles({
  part,
  turn,
  lowest,
  want,
}: Omit<SupportRequest, "part"> & { part: Facets }): number[] {
  const { automatic, faces, below, added, removed } = want;
  const upright = uprightOf(turn);
  const height = (triangle: number) => heightOf(part.middles, 3 * triangle, upright) - lowest;
  const isHeld = new Uint8Array(part.triangles);
  if (automatic || faces || below) {
    const highest = automatic || !below ? Number.POSITIVE_INFINITY : below;
    for (const triangle of overhangs(part, turn, lowest, want.threshold)) {
      if (height(triangle) <= highest) isHeld[triangle] = 1;
    }
  }
  for (const triangle of added) {
    const down = -heightOf(part.normals, 3 * triangle, upright);
    if (down > DOWN && isOffPlate(height(triangle))) isHeld[triangle] = 1;
  }
  for (const triangle of removed) isHeld[triangle] = 0;
  const held: number[] = [];
  for (let triangle = 0; triangle < isHeld.length; triangle++) {
    if (isHeld[triangle]) held.push(triangle);
  }
  return held;
}
