import type { Mesh, Quaternion } from "three";
import { type Areas, areasOf } from "../../../geometry/areas";
import { facingDown, overhangs } from "../../../geometry/overhangs";
import type { PartMesh } from "../../../geometry/part-mesh";
import { drop, type Mark, OVERHANG, overlay } from "../../view3d/supports/overhang-tints";
import type { Paint } from "./records";

export const PAINT = 0x34c759;
export const BLOCK = 0xff3b30;

/** What a click does to an area: supports under it, those painted off it, or back to it. */
export type AreaKind = "add" | "remove" | "restore";

/** A part as it lies: its mesh, its turn and the height of its lowest point. */
export interface Lying {
  part: PartMesh;
  turn: Quaternion;
  lowest: number;
}

type Painted = { readonly [Key in keyof Paint]: readonly number[] };

/** The overhangs marked on one part and what a person painted on it, both hung under its mesh. */
export class SupportMarks {
  readonly #mesh: Mesh;
  #through = false;
  #overhangs: Mark | undefined;
  #added: Mark | undefined;
  #removed: Mark | undefined;
  /** The areas that a click acts on, found when the pointer first asks. */
  #areas: (() => Areas) | undefined;
  #painted: (() => [added: Areas, removed: Areas]) | undefined;
  #needs: { of: string; triangles: ReadonlySet<number> } | undefined;

  constructor(mesh: Mesh) {
    this.#mesh = mesh;
  }

  /** Marks the overhangs of the part as it lies; or, without one, none. */
  showOverhangs(lying: Lying | undefined, threshold: number): void {
    drop(this.#overhangs);
    this.#overhangs = undefined;
    this.#areas = undefined;
    if (!lying) return;
    const { part, turn, lowest } = lying;
    const found = overhangs(part, turn, lowest, threshold);
    this.#overhangs = this.#hang(overlay(part, found, OVERHANG, 0.85));
    this.#areas = once(() => areasOf(part, found));
  }

  showPaint(part: PartMesh | undefined, { added, removed }: Painted): void {
    drop(this.#added);
    drop(this.#removed);
    this.#added = part && this.#hang(overlay(part, added, PAINT, 0.9, 0.08, 3));
    this.#removed = part && this.#hang(overlay(part, removed, BLOCK, 0.9, 0.08, 3));
    this.showThrough(this.#through);
    this.#painted = part && once(() => [areasOf(part, added), areasOf(part, removed)]);
  }

  /** Shows what is painted through the part, on whose far side a brush may be at work. */
  showThrough(on: boolean): void {
    this.#through = on;
    for (const mark of [this.#added, this.#removed]) if (mark) mark.material.depthTest = !on;
  }

  /** What a click on a triangle acts on, while overhangs are marked. */
  areaAt(triangle: number): { kind: AreaKind; triangles: readonly number[] } | undefined {
    if (!this.#areas || triangle < 0) return undefined;
    const [added, removed] = this.#painted?.() ?? [];
    const kinds = [
      ["remove", added],
      ["restore", removed],
      ["add", this.#areas()],
    ] as const;
    for (const [kind, areas] of kinds) {
      const triangles = areas?.list[areas.of[triangle] ?? -1];
      if (triangles) return { kind, triangles };
    }
    return undefined;
  }

  /** The triangles that can have supports under them as the part lies, at whatever slope. */
  needs({ part, turn, lowest }: Lying): ReadonlySet<number> {
    const of = [part.geometry.id, ...turn.toArray(), lowest].join();
    if (this.#needs?.of !== of)
      this.#needs = { of, triangles: new Set(facingDown(part, turn, lowest)) };
    return this.#needs.triangles;
  }

  dispose(): void {
    for (const mark of [this.#overhangs, this.#added, this.#removed]) drop(mark);
  }

  #hang(mark: Mark | undefined): Mark | undefined {
    if (mark) this.#mesh.add(mark);
    return mark;
  }
}

function once<T>(make: () => T): () => T {
  let made: { value: T } | undefined;
  return () => {
    made ??= { value: make() };
    return made.value;
  };
}
