import { Vector3 } from "three";
import type { MarkShape } from "../../marks/item-marks.svelte";
import { moved, nOf, originOf, spotOf } from "../../marks/mark-place";
import type { Hit, Stage } from "../stage";
import { HeldMark } from "./held-mark";
import { isSame, MarkLayer } from "./mark-layer";
import type { MarkName, MarkReports } from "./mark-reports";

/** How near to the corner square the pointer sizes a mark, in px. */
const REACH = 11;
/** How near to its plane, and how far beside its box, a mark is still pressed, in mm. */
const ON_FACE = 0.6;
const SPARE = 0.4;
/** What quarn cuts into parts by itself. */
const OWN = ["", "version", "codes"];

/** The marks on the parts of a scene, and the pointer's work on them. */
export class MarkTool {
  readonly #stage: Stage;
  readonly #layer: MarkLayer;
  readonly #told: MarkReports;
  /** The one drawn last is on top. */
  #shapes: readonly MarkShape[] = [];
  #held: { mark: MarkName; kind: "move" | "scale" } | undefined;
  #edited: MarkName | undefined;

  constructor(stage: Stage, told: MarkReports) {
    this.#stage = stage;
    this.#layer = new MarkLayer(() => stage.view.draw());
    this.#told = told;
  }

  /** The one that is outlined. */
  get edited(): MarkName | undefined {
    return this.#edited && this.#shapes.find((one) => isSame(one, this.#edited));
  }

  set(shapes: readonly MarkShape[]): void {
    this.#shapes = shapes;
    this.refresh();
  }

  /** Draws the marks on the parts that there are now. */
  refresh(): void {
    const ofItem = new Map<string, MarkShape[]>(this.#layer.items.map((item) => [item, []]));
    for (const shape of this.#shapes) {
      const { item } = shape;
      const shapes = ofItem.get(item) ?? [];
      shapes.push(shape);
      ofItem.set(item, shapes);
    }
    for (const [item, shapes] of ofItem) {
      // One in the hand stays as the hand has it.
      if (this.#held?.mark.item === item) continue;
      const view = this.#stage.parts.get(item);
      if (view?.part && shapes.length > 0) this.#layer.show(view.mesh, item, shapes);
      else this.#layer.forget(item);
    }
  }

  /** Outlines the mark being edited; the page is told when the pointer chose it. */
  edit(mark: MarkName | undefined, tell = false): void {
    if (isSame(this.#edited, mark)) return;
    this.#edited = mark && { item: mark.item, id: mark.id };
    this.#layer.edit(this.#edited);
    if (tell) this.#told.editing(this.#edited);
  }

  /** What the pointer looks like here; empty where it is on no mark. */
  cursor(event: PointerEvent, hit: Hit | undefined): string {
    if (this.#held) return this.#held.kind === "scale" ? "nwse-resize" : "grabbing";
    if (this.#corner(event)) return "nwse-resize";
    return this.#under(hit) ? "grab" : "";
  }

  /** Takes the mark at the pointer into the hand. A press elsewhere edits none. */
  press(event: PointerEvent, hit: Hit | undefined): HeldMark | undefined {
    const corner = this.#corner(event);
    const shape = corner ?? this.#under(hit);
    const view = shape && this.#stage.parts.get(shape.item);
    this.edit(shape, true);
    if (!shape || !view) return undefined;
    const kind = corner ? "scale" : "move";
    const { item, id, uid } = shape;
    this.#held = { mark: shape, kind };
    return new HeldMark(this.#stage, view, shape, kind, event, {
      laid: (place, box) => this.#layer.carry(shape, place, box),
      sized: (cap) => this.#told.live({ item, id, cap }),
      ended: (taken) => {
        this.#held = undefined;
        if (taken)
          this.#shapes = this.#shapes.map((one) =>
            isSame(one, shape) ? { ...one, ...taken } : one,
          );
        this.refresh();
        if (kind === "scale") this.#told.live(undefined);
        if (taken) this.#told.place(item, id, uid, taken.place);
      },
    });
  }

  /** The mark being edited, when the pointer is on the corner that sizes it. */
  #corner(event: PointerEvent): MarkShape | undefined {
    const shape = this.#shapes.find((one) => isSame(one, this.#edited));
    const view = shape && this.#stage.parts.get(shape.item);
    if (!shape || !view?.part) return undefined;
    const { w, h } = shape.box;
    const away = (a: number, b: number) => {
      const { x, y, z } = moved(shape.place, a, b);
      return this.#away(view.mesh.localToWorld(new Vector3(x, y, z)), event);
    };
    const corner = away(w, h);
    // Seen small, a mark lies within reach of its corner and is still to be carried.
    return corner <= REACH && corner < away(w / 2, h / 2) ? shape : undefined;
  }

  /** How far from the pointer a point of the view is seen, in px. */
  #away(point: Vector3, { clientX, clientY }: PointerEvent): number {
    const { camera, canvas } = this.#stage.view;
    const { left, top, width, height } = canvas.getBoundingClientRect();
    const { x, y, z } = point.project(camera);
    const isAhead = Math.abs(z) < 1;
    const [seenX, seenY] = [left + ((x + 1) / 2) * width, top + ((1 - y) / 2) * height];
    return isAhead ? Math.hypot(seenX - clientX, seenY - clientY) : Number.POSITIVE_INFINITY;
  }

  #under(hit: Hit | undefined): MarkShape | undefined {
    if (!hit?.view.part) return undefined;
    const point = hit.view.mesh.worldToLocal(hit.point.clone());
    return this.#shapes.findLast(({ item, id, place, box: { w, h } }) => {
      if (item !== hit.view.id) return false;
      // They mostly lie in the middle, where the part is pressed.
      if (OWN.includes(id) && !isSame({ item, id }, this.#edited)) return false;
      const origin = originOf(place);
      const { x, y, z } = nOf(place);
      const off = point
        .clone()
        .sub(origin)
        .dot(new Vector3(x, y, z));
      const { a, b } = spotOf(place, origin, point);
      const isBeside = a < -SPARE || a > w + SPARE || b < -SPARE || b > h + SPARE;
      return Math.abs(off) <= ON_FACE && !isBeside;
    });
  }

  dispose(): void {
    this.#layer.dispose();
  }
}
