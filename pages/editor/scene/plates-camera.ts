import { Box3, Vector3 } from "three";
import { THICKNESS } from "../../view3d/plate";
import type { Corner } from "../../view3d/plate-rows";
import type { Stage } from "./stage";

/** The camera takes in at least this height above a plate, in mm. */
const LEAST_TALL = 20;

/** Keeps the camera on the plates that a person looks at. */
export class PlatesCamera {
  /** The plate open in the page. */
  open = "";
  readonly #stage: Stage;
  /** The plate it was last put to; empty for all. */
  #focused = "";
  /** One to be put to once it is drawn. */
  #wanted = "";

  constructor(stage: Stage) {
    this.#stage = stage;
    stage.view.shows = () => this.#box();
    stage.view.whole = () => this.frame();
  }

  frame(): void {
    this.#focused = "";
    this.#wanted = "";
    this.#stage.view.frame();
  }

  framePlate(id: string): void {
    if (!this.#cornerOf(id)) {
      this.#wanted = id;
      return;
    }
    this.#wanted = "";
    this.#focused = id;
    this.#stage.view.shown(true);
  }

  /** Has the plate that it follows stay where it is seen while `change` moves the plates. */
  through(change: () => void): void {
    const corners = new Map(this.#stage.slots.map(({ id, at }) => [id, at]));
    change();
    const id = this.open || this.#focused;
    const [before, now] = [corners.get(id), this.#cornerOf(id)];
    if (before && now) this.#stage.view.carry(new Vector3(now.x - before.x, now.y - before.y, 0));
    if (this.#cornerOf(this.#wanted)) this.framePlate(this.#wanted);
    else this.#stage.view.shown();
  }

  #cornerOf(id: string): Corner | undefined {
    return this.#stage.slots.find((slot) => slot.id === id)?.at;
  }

  #box(): Box3 | undefined {
    const { slots } = this.#stage;
    const focused = slots.filter(({ id }) => id === this.#focused);
    const shown = focused.length > 0 ? focused : slots;
    if (shown.length === 0) return undefined;
    const box = new Box3();
    for (const slot of shown) {
      const { at, shape } = slot;
      const tall = Math.max(LEAST_TALL, ...this.#stage.on(slot).map((it) => it.footprint.height));
      box.expandByPoint(new Vector3(at.x, at.y, -THICKNESS));
      box.expandByPoint(new Vector3(at.x + shape.width, at.y + shape.depth, tall));
    }
    return box;
  }
}
