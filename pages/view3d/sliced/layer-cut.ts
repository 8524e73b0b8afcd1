import { Plane, Vector3 } from "three";
import type { Plate } from "../plate";
import type { Viewer } from "../viewer";
import type { ColorParts } from "./color-parts";
import { Lid } from "./lid";

/** So far under a layer's top, in mm: a face just there would be cut in some places and not in others. */
const BELOW = 0.002;

/** Cuts the parts on a plate at the top of a layer, and closes them there. */
export class LayerCut {
  #height: number | undefined;
  #parts: readonly ColorParts[] = [];
  #plate: Plate | undefined;
  /** One for each colour. */
  #lids: Lid[] = [];
  readonly #plane = new Plane(new Vector3(0, 0, -1));
  readonly #view: Viewer;

  constructor(view: Viewer) {
    this.#view = view;
  }

  /** What lies higher is cut away. */
  get height(): number {
    return this.#height ?? Number.POSITIVE_INFINITY;
  }

  /** Cuts away all above the top of a layer, or nothing. */
  moveTo(top: number | undefined): void {
    const height = top === undefined ? undefined : top - BELOW;
    if (height === this.#height) return;
    this.#height = height;
    this.#plane.constant = height ?? 0;
    this.#view.clip(height === undefined ? [] : [this.#plane]);
    if (this.#lids.length === 0 || height === undefined) this.#close();
    else for (const lid of this.#lids) lid.moveTo(height);
  }

  /** Cuts these parts from now on. */
  through(parts: readonly ColorParts[], plate: Plate | undefined): void {
    this.#parts = parts;
    this.#plate = plate;
    this.#close();
  }

  dispose(): void {
    for (const lid of this.#lids) lid.dispose();
    this.#lids = [];
  }

  /** Puts the lids over the cut, where there is one. */
  #close(): void {
    this.dispose();
    const [height, plate] = [this.#height, this.#plate];
    if (height !== undefined && plate)
      this.#lids = this.#parts.map(
        ({ mesh, lidMaterial }, place) => new Lid(mesh.geometry, lidMaterial, plate, height, place),
      );
    for (const { object } of this.#lids) this.#view.scene.add(object);
    this.#view.draw();
  }
}
