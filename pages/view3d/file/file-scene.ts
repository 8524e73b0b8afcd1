/*
 * Stands one part on a build plate in a view and keeps its creases, overhang marks and supports in
 * step with it. A new part is measured first, then stood on its plate, and then its layers are
 * drawn from those measurements. A printer's plate may arrive before or after the part: it is
 * remembered, and a part that already stands is moved onto it with the camera carried along. Marks
 * are children of the part's mesh, so they move with it.
 */
import { BufferGeometry, Mesh, Quaternion, Vector3 } from "three";
import type { SupportWant } from "../../../geometry/held-triangles";
import { THRESHOLD } from "../../../geometry/overhangs";
import { boxOf, type PartMesh } from "../../../geometry/part-mesh";
import { pickable } from "../../../geometry/triangles";
import { Creases } from "../creases";
import { NEUTRAL, partMaterial } from "../palette";
import type { Plate } from "../plate";
import { SupportLayer } from "../supports/layer";
import { drop, type Mark, overhangMarks } from "../supports/overhang-tints";
import type { Viewer } from "../viewer";
import { boxAround, type PlateShape, plateUnder } from "./plate-under";

const UNTURNED = new Quaternion();
/** What the slicer does with a part that nothing is set for. */
const USUAL: SupportWant = {
  style: "normal",
  threshold: THRESHOLD,
  automatic: true,
  faces: false,
  below: 0,
  added: [],
  removed: [],
};

/** One part as it lies in its file, on a build plate. */
export class FileScene {
  readonly #view: Viewer;
  readonly #material = partMaterial(NEUTRAL);
  readonly #mesh = new Mesh(new BufferGeometry(), this.#material);
  readonly #creases = new Creases(this.#mesh, this.#material, () => this.#drawCreases());
  readonly #supports: SupportLayer;
  #part: PartMesh | undefined;
  /**
   * Filled in place by `setPart`, and read when the plate is chosen and when the view asks what to
   * frame.
   */
  #size = new Vector3();
  /** The height of the part's lowest point in its file. */
  #lowest = 0;
  /**
   * The printer's plate as it was last told, while `#shape` is the one the part really stands on;
   * they differ when the part does not fit.
   */
  #printer: PlateShape | undefined;
  #shape: PlateShape | undefined;
  #plate: Plate | undefined;
  /**
   * Remembered without a part too, so the next part gets its marks at once.
   */
  #marked = false;
  #marks: Mark | undefined;

  /** The view is the scene's from then on. */
  constructor(view: Viewer) {
    this.#view = view;
    // Both functions read the fields when called, so the view needs no word of a new part or
    // plate.
    view.parts = () => (this.#part ? [this.#mesh] : []);
    view.shows = () => this.#part && this.#shape && boxAround(this.#size, this.#shape);
    this.#supports = new SupportLayer(() => view.draw());
    this.#mesh.visible = false;
    view.scene.add(this.#mesh);
  }

  /** The plate of one of the person's printers. It may come late: then nothing seems to move but the plate. */
  setPlate(printer: PlateShape | undefined): void {
    // Compared by content, since a newer answer brings an equal plate as another object.
    if (JSON.stringify(printer) === JSON.stringify(this.#printer)) return;
    this.#printer = printer;
    if (!this.#part) return;
    // A copy, because `#stand` changes the position in place and the difference would otherwise be
    // zero.
    const before = this.#mesh.position.clone();
    this.#stand(this.#part);
    this.#view.carry(this.#mesh.position.clone().sub(before));
  }

  setPart(part: PartMesh | undefined): void {
    if (part === this.#part) return;
    this.#view.renew();
    this.#part = part;
    this.#mesh.visible = part !== undefined;
    if (part) {
      this.#mesh.geometry = part.geometry;
      pickable(this.#mesh, part.tris);
      const box = boxOf(part);
      // The size and the lowest point must be set before `#stand`, which reads both.
      box.getSize(this.#size);
      this.#lowest = box.min.z;
      this.#stand(part);
    }
    // Has the lines wait again until the new part itself was drawn.
    this.#creases.reset();
    this.#drawCreases();
    this.#drawMarks();
    this.#drawSupports();
    this.#view.shown(true);
  }

  showOverhangs(on: boolean): void {
    this.#marked = on;
    this.#drawMarks();
  }

  showSupports(on: boolean): void {
    this.#supports.show(on);
    this.#drawSupports();
  }

  frame(): void {
    this.#view.frame();
  }

  dispose(): void {
    // The part's geometry is left alone: it came in with the part and was not made here.
    this.#supports.dispose();
    this.#creases.dispose();
    drop(this.#marks);
    this.#plate?.dispose();
    this.#material.dispose();
    this.#view.dispose();
  }

  /** Puts the part on the middle of its plate. */
  #stand(part: PartMesh): void {
    const shape = plateUnder(this.#size, this.#printer);
    this.#plate?.dispose();
    this.#plate = this.#view.plate(shape.width, shape.depth, shape.look);
    this.#view.scene.add(this.#plate.object);
    this.#shape = shape;
    const middle = boxOf(part).getCenter(new Vector3());
    // On a plate 70 wide, a part from 100 to 150 has its middle at 125 and moves by 35 - 125 =
    // -90, to lie from 10 to 60. A lowest point at -3 lifts it by 3, onto the plate.
    this.#mesh.position.set(shape.width / 2 - middle.x, shape.depth / 2 - middle.y, -this.#lowest);
    this.#view.draw();
  }

  #drawCreases(): void {
    this.#creases.show(undefined, this.#part !== undefined);
    this.#view.draw();
  }

  #drawMarks(): void {
    drop(this.#marks);
    this.#marks = undefined;
    if (this.#marked && this.#part) {
      this.#marks = overhangMarks(this.#part, UNTURNED, this.#lowest, THRESHOLD).mesh;
      if (this.#marks) this.#mesh.add(this.#marks);
    }
    this.#view.draw();
  }

  #drawSupports(): void {
    // Without a part this is `undefined`, which is passed on in place of a request.
    const request = this.#part && {
      part: this.#part,
      turn: UNTURNED,
      lowest: this.#lowest,
      want: USUAL,
    };
    this.#supports.part("part", this.#mesh, request);
  }
}
