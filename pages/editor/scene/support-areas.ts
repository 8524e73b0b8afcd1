/*
 * Finds the painted or overhanging area under the pointer, lights it and works out what a click on
 * it would leave painted. Looking an area up changes nothing on screen; showing it swaps the one
 * overlay that is kept lit and sends the hint. The lists after a click are only returned, for the
 * caller to apply.
 */
import { toggled } from "../../../geometry/areas";
import { drop, type Mark, overlay } from "../../view3d/supports/overhang-tints";
import { hintAt } from "./hints";
import type { PartView } from "./part-view";
import type { BedSceneEvents, Paint } from "./records";
import type { Hit, Stage } from "./stage";
import type { AreaKind } from "./support-marks";

/** What a click on a part would change. */
interface SupportArea {
  kind: AreaKind;
  view: PartView;
  triangles: readonly number[];
}

const looks: Record<AreaKind, { color: number; words: string }> = {
  add: { color: 0xffd27a, words: "Click to add support" },
  remove: { color: 0xa6efb5, words: "Click to take off the painted support" },
  restore: { color: 0xffa59f, words: "Click to put supports back" },
};

/** Lights the overhang or painted area under the pointer, on which a click acts. */
export class SupportAreas {
  readonly #stage: Stage;
  readonly #hint: BedSceneEvents["hint"];
  #lit: (SupportArea & { mark: Mark | undefined }) | undefined;

  constructor(stage: Stage, hint: BedSceneEvents["hint"]) {
    this.#stage = stage;
    this.#hint = hint;
  }

  get lit(): boolean {
    return this.#lit !== undefined;
  }

  at(hit: Hit | undefined): SupportArea | undefined {
    const area = hit?.view.marks.areaAt(hit.triangle);
    return hit && area && { ...area, view: hit.view };
  }

  show(area: SupportArea | undefined, event: PointerEvent): void {
    const lit = this.#lit;
    // Lists are compared by identity. A part's marks give the same array for an area until they
    // are made anew, so moving within an area keeps its overlay, while new paint replaces it.
    if (lit?.view !== area?.view || lit?.triangles !== area?.triangles) {
      this.clear();
      if (area?.view.part) {
        const { color } = looks[area.kind];
        const mark = overlay(area.view.part, area.triangles, color, 0.95, 0.12, 4);
        if (mark) area.view.mesh.add(mark);
        // Kept even when no overlay came of it, so that the next move over the same area does not
        // try again.
        this.#lit = { ...area, mark };
        this.#stage.view.draw();
      }
    }
    // Sent on every call, also within the same area, because the words follow the pointer.
    this.#hint(area && hintAt(this.#stage.view, event, looks[area.kind].words));
  }

  /** Puts it away when its part has gone. */
  tidy(): void {
    const view = this.#lit?.view;
    if (view && this.#stage.parts.get(view.id) !== view) this.clear();
  }

  clear(): void {
    if (!this.#lit) return;
    drop(this.#lit.mark);
    this.#lit = undefined;
    this.#stage.view.draw();
  }
}

/** What is painted on the part after a click on the area. */
export function clicked({ kind, view, triangles }: SupportArea): Paint {
  const { added, removed } = view.shape;
  // Adding works on both lists, so that a triangle blocked before does not stay so. The other two
  // kinds change one list and copy the other: with "remove", the removed list comes back as it
  // was.
  return {
    added: kind === "restore" ? [...added] : toggled(added, triangles, kind === "add"),
    removed: kind === "remove" ? [...removed] : toggled(removed, triangles, false),
  };
}
