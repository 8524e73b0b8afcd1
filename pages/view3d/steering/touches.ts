/*
 * Keeps the last point of each finger that is down and turns its moves into steps of an `Orbit`.
 * The count of fingers picks the move, and three or more only have their points kept up to date.
 */
import type { Orbit, PagePoint } from "./orbit";

/** One finger turns a view; two move it and zoom. */
export class Touches {
  readonly #orbit: Orbit;
  readonly #fingers = new Map<number, PagePoint>();

  constructor(orbit: Orbit) {
    this.#orbit = orbit;
  }

  press({ pointerId, clientX: x, clientY: y }: PointerEvent): void {
    this.#fingers.set(pointerId, { x, y });
    this.#orbit.el.setPointerCapture(pointerId);
  }

  move({ pointerId, clientX: x, clientY: y }: PointerEvent): void {
    const was = this.#fingers.get(pointerId);
    if (!was) return;
    const before = this.#pair();
    this.#fingers.set(pointerId, { x, y });
    if (this.#fingers.size === 1) this.#orbit.turn(x - was.x, y - was.y, this.#orbit.ahead?.());
    if (this.#fingers.size !== 2) return;
    const after = this.#pair();
    this.#orbit.pan(after.middle.x - before.middle.x, after.middle.y - before.middle.y);
    // Fingers going from 100 to 200 px apart give 0.5, half the distance. `#pair` makes a gap of 0
    // into 1, so this never divides by zero.
    this.#orbit.dolly(before.gap / after.gap, after.middle);
  }

  release({ pointerId }: PointerEvent): void {
    const { el } = this.#orbit;
    if (this.#fingers.delete(pointerId) && el.hasPointerCapture(pointerId))
      el.releasePointerCapture(pointerId);
  }

  #pair() {
    const [a = { x: 0, y: 0 }, b = a] = this.#fingers.values();
    return {
      middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 },
      gap: Math.hypot(a.x - b.x, a.y - b.y) || 1,
    };
  }
}
