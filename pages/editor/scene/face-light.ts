/*
 * Lays a tinted overlay over the flat face that the hit triangle belongs to. One hit is held at a
 * time with its mark, and that mark is dropped before the next is added to a part's mesh.
 */
import { flat } from "../../../geometry/part-mesh";
import { drop, type Mark, overlay } from "../../view3d/supports/overhang-tints";
import type { Hit, Stage } from "./stage";

/** Lights the flat face under the pointer. */
export class FaceLight {
  readonly #stage: Stage;
  #lit: { hit: Hit; mark: Mark | undefined } | undefined;

  constructor(stage: Stage) {
    this.#stage = stage;
  }

  show(hit: Hit | undefined, color: number): void {
    const lit = this.#lit?.hit;
    if (hit && lit?.view === hit.view && lit.triangle === hit.triangle) return;
    this.clear();
    const part = hit?.view.part;
    if (!hit || !part || hit.triangle < 0) return;
    const mark = overlay(part, flat(part, hit.triangle), color, 0.75);
    if (mark) hit.view.mesh.add(mark);
    // Kept even without a mark, so that the same triangle is not worked out again.
    this.#lit = { hit, mark };
    this.#stage.view.draw();
  }

  clear(): void {
    if (!this.#lit) return;
    drop(this.#lit.mark);
    this.#lit = undefined;
    this.#stage.view.draw();
  }
}
