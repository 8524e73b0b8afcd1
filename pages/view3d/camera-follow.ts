import type { Box3, PerspectiveCamera, Vector3 } from "three";
import { aim, frameTo, type Insets, NONE } from "./framing";
import type { Orbit } from "./steering/orbit";

/** How near and how far the camera may go, in framed distances. */
const NEAREST = 1 / 20;
const FARTHEST = 4;

interface View {
  camera: PerspectiveCamera;
  orbit: Pick<Orbit, "target" | "minDistance" | "maxDistance" | "update">;
  /** What there is to see. */
  shows: () => Box3 | undefined;
  /** How far the view is covered. */
  measure: () => Insets;
  draw: () => void;
}

interface Framed {
  box: Box3;
  position: Vector3;
  target: Vector3;
}

/** Keeps the camera on what is shown until the person moves it. */
export class CameraFollow {
  /** The view's last size that was not 0. */
  width = 0;
  height = 0;
  readonly #view: View;
  #clear = NONE;
  #framed: Framed | undefined;
  /** It was to be framed before it had a size. */
  #owed = false;
  /** The person points at something in the view: nothing may move under the pointer. */
  #pointed = false;
  #putOff = false;

  constructor(view: View) {
    this.#view = view;
  }

  /** The camera has been put to something. */
  get framed(): boolean {
    return this.#framed !== undefined;
  }

  /** Puts the camera to all that is shown. */
  frame(): void {
    const { camera, orbit, shows, measure, draw } = this.#view;
    const box = shows();
    if (!box || box.isEmpty()) return;
    if (this.width === 0) {
      this.#owed = true;
      return;
    }
    this.#owed = false;
    this.#clear = measure();
    aim(camera, this.width, this.height, this.#clear);
    const { centre, far } = frameTo(camera, this.width, this.height, this.#clear, box);
    orbit.target.copy(centre);
    orbit.minDistance = far * NEAREST;
    orbit.maxDistance = far * FARTHEST;
    orbit.update();
    this.#framed = { box: box.clone(), position: camera.position.clone(), target: centre.clone() };
    draw();
  }

  /** What is shown has changed; `fresh` when it is something else altogether. */
  shown(fresh = false): void {
    if (this.#pointed && !fresh && this.#framed) {
      this.#putOff = true;
      this.#view.draw();
      return;
    }
    const box = this.#view.shows();
    const framed = this.#framed;
    const follows = !framed || (this.still() && box && !framed.box.equals(box));
    if (box && !box.isEmpty() && (fresh || this.#owed || follows)) this.frame();
    else this.#view.draw();
  }

  /** Moves the camera along with what is shown, so that the picture stays. */
  carry(by: Vector3): void {
    if (by.lengthSq() === 0) return;
    const { camera, orbit } = this.#view;
    const framed = this.#framed;
    for (const point of [camera.position, orbit.target]) point.add(by);
    if (framed) {
      framed.box.translate(by);
      for (const point of [framed.position, framed.target]) point.add(by);
    }
    orbit.update();
  }

  /** Nobody has moved the camera since it was framed. */
  still(): boolean {
    const { camera, orbit } = this.#view;
    return (
      this.#framed !== undefined &&
      this.#framed.position.distanceToSquared(camera.position) < 1e-6 &&
      this.#framed.target.distanceToSquared(orbit.target) < 1e-6
    );
  }

  /** What lies over the view has changed. */
  covered(): void {
    if (this.width === 0 || !this.still()) return;
    if (this.#pointed) {
      this.#putOff = true;
      return;
    }
    const clear = this.#view.measure();
    const edges = Object.keys(NONE) as (keyof Insets)[];
    if (edges.some((edge) => clear[edge] !== this.#clear[edge])) this.frame();
  }

  resized(width: number, height: number): void {
    const still = this.still();
    const changed = width !== this.width || height !== this.height;
    this.width = width;
    this.height = height;
    if (this.#owed || (changed && still)) this.frame();
    else if (changed) aim(this.#view.camera, width, height, this.#clear);
  }

  point(): void {
    this.#pointed = true;
  }

  leave(): void {
    if (!this.#pointed) return;
    this.#pointed = false;
    if (!this.#putOff) return;
    this.#putOff = false;
    this.shown();
    this.covered();
  }
}
