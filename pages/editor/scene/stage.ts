import type { Vector3 } from "three";
import { holds } from "../../../geometry/held-triangles";
import type { PartMesh } from "../../../geometry/part-mesh";
import { partNow } from "../../view3d/part-cache";
import { type Corner, layOut, plateAt, plateUnder } from "../../view3d/plate-rows";
import { SupportLayer } from "../../view3d/supports/layer";
import type { Viewer } from "../../view3d/viewer";
import { readPart } from "./part-reads";
import { PartView } from "./part-view";
import { PlateSlot } from "./plate-slot";
import type { Paint, PartShape, PlateSpec } from "./records";

/** A part under the pointer. */
export interface Hit {
  view: PartView;
  /** In the view's frame. */
  point: Vector3;
  /** -1 on what stands in for a part. */
  triangle: number;
}

type PagePlace = Pick<MouseEvent, "clientX" | "clientY">;

/** The plates side by side and the parts on them, as they are drawn. */
export class Stage {
  readonly view: Viewer;
  readonly supports: SupportLayer;
  slots: PlateSlot[] = [];
  readonly parts = new Map<string, PartView>();
  /** A part has its mesh now, or goes without it for a while. */
  arrived: (view: PartView) => void = () => {};
  #overhangs = false;
  #painting = false;

  constructor(view: Viewer) {
    this.view = view;
    view.parts = () => [...this.parts.values()].map(({ mesh }) => mesh);
    this.supports = new SupportLayer(() => view.draw());
  }

  /**
   * Shows these plates, each where the one at its place in the list was. Parts that `stays` names are
   * left as they are.
   */
  setPlates(specs: readonly PlateSpec[], stays: (part: string) => boolean): void {
    const corners = layOut(specs.map(({ shape }) => shape));
    for (const slot of this.slots.splice(specs.length)) this.#dropSlot(slot);
    const resliced = new Set<PlateSlot>();
    specs.forEach((spec, i) => {
      const slot = this.slots[i] ?? new PlateSlot(this.view);
      this.slots[i] = slot;
      slot.id = spec.id;
      slot.name = spec.name;
      slot.parts = spec.parts;
      slot.stand(corners[i] as Corner);
      slot.take(spec.shape);
      if (slot.slice?.key !== spec.slice?.key) resliced.add(slot);
      slot.slice = spec.slice;
      this.supports.slice(slot.group, spec.slice?.key ?? "", spec.slice?.geometry);
    });

    const wanted = new Set(specs.flatMap(({ items }) => items.map(({ id }) => id)));
    for (const view of [...this.parts.values()]) {
      if (!wanted.has(view.id)) this.#dropPart(view);
    }
    specs.forEach(({ items }, i) => {
      const slot = this.slots[i] as PlateSlot;
      for (const shape of items) this.#show(shape, slot, stays(shape.id));
    });
    for (const view of this.parts.values()) if (resliced.has(view.slot)) this.drawSupports(view);
  }

  #show(shape: PartShape, slot: PlateSlot, stays: boolean): void {
    const view = this.parts.get(shape.id);
    if (!view) {
      this.#add(shape, slot);
      return;
    }
    const on = stays ? (this.slots.find(({ id }) => id === view.plate) ?? slot) : slot;
    if (view.slot !== on) this.seat(view, on);
    if (stays) return;
    view.plate = slot.id;
    this.#update(view, shape);
  }

  #add(shape: PartShape, slot: PlateSlot): void {
    const view = new PartView(shape, slot, () => this.view.draw());
    this.parts.set(shape.id, view);
    view.place();
    view.volumes.show(shape.volumes);
    view.marks.showThrough(this.#painting);
    this.#dress(view);
  }

  #update(view: PartView, shape: PartShape): void {
    const was = view.shape;
    if (was === shape) return;
    const turned = shape.yaw !== was.yaw || !shape.rotation.equals(was.rotation);
    const moved = shape.x !== was.x || shape.y !== was.y;
    view.shape = shape;
    if (turned) this.#lie(view);
    else if (moved) view.place();
    if (!turned && shape.threshold !== was.threshold) this.drawOverhangs(view);
    if (!alike(shape.added, was.added) || !alike(shape.removed, was.removed))
      view.marks.showPaint(view.part, shape);
    view.volumes.show(shape.volumes);
    if (shape.sha !== was.sha) this.#dress(view);
    this.drawSupports(view);
  }

  /** Gives a part the mesh that its shape names, at once if it has been read. */
  #dress(view: PartView): void {
    const { sha } = view.shape;
    if (!sha) return;
    const part = partNow(sha);
    if (part) this.#wear(view, part, sha);
    else void this.#read(view, sha);
  }

  #wear(view: PartView, part: PartMesh, sha: string): void {
    view.wear(part, sha);
    this.#lie(view);
    view.marks.showPaint(part, view.shape);
  }

  async #read(view: PartView, sha: string): Promise<void> {
    view.lost = false;
    const wanted = () => this.parts.get(view.id) === view && view.shape.sha === sha;
    const part = await readPart(sha, wanted, () => {
      view.lost = true;
      this.arrived(view);
    });
    if (!part) return;
    this.#wear(view, part, sha);
    this.arrived(view);
  }

  /** Draws all of a part that follows from how it lies. */
  #lie(view: PartView): void {
    view.place();
    this.drawOverhangs(view);
    this.drawSupports(view);
  }

  /** Shows a part as the person has put it, ahead of the page. */
  put(view: PartView, shape: Partial<PartShape>): void {
    this.#update(view, { ...view.shape, ...shape });
    this.view.draw();
  }

  paint(view: PartView, paint: Paint): void {
    view.shape = { ...view.shape, ...paint };
    view.marks.showPaint(view.part, paint);
    this.drawSupports(view);
    this.view.draw();
  }

  seat(view: PartView, slot: PlateSlot): void {
    view.seat(slot);
    this.drawSupports(view);
  }

  showOverhangs(on: boolean): void {
    this.#overhangs = on;
    for (const view of this.parts.values()) this.drawOverhangs(view);
    this.view.draw();
  }

  drawOverhangs(view: PartView): void {
    view.marks.showOverhangs(this.#overhangs ? view.lying : undefined, view.shape.threshold);
  }

  /** A brush is in hand. */
  showPainting(on: boolean): void {
    this.#painting = on;
    for (const { marks } of this.parts.values()) marks.showThrough(on);
    this.view.draw();
  }

  showSupports(on: boolean): void {
    this.supports.show(on);
    for (const view of this.parts.values()) this.drawSupports(view);
  }

  /** The slicer's own supports of a plate take the estimates' place. */
  drawSupports(view: PartView): void {
    const isEstimated = !view.slot.slice && holds(view.shape);
    this.supports.part(view.id, view.mesh, isEstimated ? view.supports : undefined);
  }

  /** The part under the pointer, whatever is drawn on it. */
  hit(event: PagePlace): Hit | undefined {
    this.view.scene.updateMatrixWorld();
    const found = this.view.pick(event, this.view.parts());
    const view = found && this.parts.get(found.object.name);
    if (!view) return undefined;
    return { view, point: found.point, triangle: view.part ? (found.faceIndex ?? -1) : -1 };
  }

  slotUnder(event: PagePlace): PlateSlot | undefined {
    const { origin, direction } = this.view.ray(event);
    const away = -origin.z / direction.z;
    if (!(away >= 0)) return undefined;
    const { x, y } = origin.clone().addScaledVector(direction, away);
    return this.slots[plateUnder(this.#sizes, this.#corners, x, y)];
  }

  /** Takes a part's low corner to a point of the view, and the part to the plate nearest there. */
  carry(view: PartView, x: number, y: number): void {
    const { x0, y0, x1, y1 } = view.footprint.box;
    const nearest = plateAt(this.#sizes, this.#corners, x + (x1 - x0) / 2, y + (y1 - y0) / 2);
    const slot = this.slots[nearest] ?? view.slot;
    if (slot !== view.slot) this.seat(view, slot);
    view.stand(x - slot.at.x, y - slot.at.y);
  }

  get #sizes() {
    return this.slots.map(({ shape }) => shape);
  }

  get #corners() {
    return this.slots.map(({ at }) => at);
  }

  /** All that stands on a plate. */
  on(slot: PlateSlot): PartView[] {
    return [...this.parts.values()].filter((view) => view.slot === slot);
  }

  #dropPart(view: PartView): void {
    this.supports.gone(view.id);
    this.parts.delete(view.id);
    view.dispose();
  }

  #dropSlot(slot: PlateSlot): void {
    this.supports.dropLines(slot.group);
    slot.dispose();
  }

  dispose(): void {
    for (const view of [...this.parts.values()]) this.#dropPart(view);
    for (const slot of this.slots.splice(0)) this.#dropSlot(slot);
    this.supports.dispose();
  }
}

const alike = (a: readonly number[], b: readonly number[]) =>
  a === b || (a.length === b.length && a.every((number, i) => number === b[i]));
