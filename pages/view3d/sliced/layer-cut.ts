import { type Material, type Mesh, Plane, Vector3 } from "three";
import type { Plate } from "../plate";
import type { Viewer } from "../viewer";
import { Lid } from "./lid";

/** Cuts the parts on a plate at the top of a layer, and closes them there. */
export class LayerCut {
  #height: number | undefined;
  #parts: Mesh | undefined;
  #plate: Plate | undefined;
  #lid: Lid | undefined;
  readonly #plane = new Plane(new Vector3(0, 0, -1));
  readonly #view: Viewer;
  readonly #material: Material;

  /** `material` is what closes the parts. */
  constructor(view: Viewer, material: Material) {
    this.#view = view;
    this.#material = material;
  }

  /** What lies higher is cut away. */
  get height(): number {
    return this.#height ?? Number.POSITIVE_INFINITY;
  }

  /** Cuts away all above a height, or nothing. */
  moveTo(height: number | undefined): void {
    if (height === this.#height) return;
    this.#height = height;
    this.#plane.constant = height ?? 0;
    this.#view.clip(height === undefined ? [] : [this.#plane]);
    if (this.#lid && height !== undefined) this.#lid.moveTo(height);
    else this.#close();
  }

  /** Cuts these parts from now on. */
  through(parts: Mesh | undefined, plate: Plate | undefined): void {
    this.#parts = parts;
    this.#plate = plate;
    this.#close();
  }

  dispose(): void {
    this.#lid?.dispose();
  }

  /** Puts the lid over the cut, where there is one. */
  #close(): void {
    this.#lid?.dispose();
    this.#lid = undefined;
    if (this.#height !== undefined && this.#parts && this.#plate) {
      this.#lid = new Lid(this.#parts.geometry, this.#material, this.#plate, this.#height);
      this.#view.scene.add(this.#lid.object);
    }
    this.#view.draw();
  }
}
