import { type Intersection, type Object3D, type Ray, Raycaster, type Vector3 } from "three";
import type { Orbit } from "./steering/orbit";

export type PagePlace = Pick<MouseEvent, "clientX" | "clientY">;

/** Finds what lies under a point of the page. */
export class Picking {
  readonly #raycaster = new Raycaster();
  readonly #orbit: Orbit;
  readonly #drawn: () => Object3D[];

  /** `drawn` is what a view can be turned about. */
  constructor(orbit: Orbit, drawn: () => Object3D[]) {
    this.#orbit = orbit;
    this.#drawn = drawn;
    this.#raycaster.camera = orbit.camera;
  }

  /** The line from the camera through the pointer; the next call gives the same object. */
  ray({ clientX: x, clientY: y }: PagePlace): Ray {
    this.#raycaster.set(this.#orbit.camera.position, this.#orbit.ray({ x, y }));
    return this.#raycaster.ray;
  }

  /** The nearest hit among these objects themselves. */
  pick(event: PagePlace, among: Object3D[]): Intersection | undefined {
    this.ray(event);
    return this.#raycaster.intersectObjects(among, false)[0];
  }

  pointAt(clientX: number, clientY: number): Vector3 | undefined {
    this.ray({ clientX, clientY });
    return this.#firstDrawn();
  }

  /** What lies in the middle of the view. */
  ahead(): Vector3 | undefined {
    const { camera, target } = this.#orbit;
    this.#raycaster.set(camera.position, target.clone().sub(camera.position).normalize());
    return this.#firstDrawn();
  }

  #firstDrawn(): Vector3 | undefined {
    return this.#raycaster
      .intersectObjects(this.#drawn(), false)
      .find(({ object }) => isShown(object))
      ?.point.clone();
  }
}

function isShown(object: Object3D | null): boolean {
  return !object || (object.visible && isShown(object.parent));
}
