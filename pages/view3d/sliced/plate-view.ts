import { Box3, Vector3 } from "three";
import { geometriesIn } from "../../../geometry/part-mesh";
import type { ReviewGeometry } from "../../../protocol";
import type { BedLook, Plate } from "../plate";
import { Viewer } from "../viewer";
import { ColorParts } from "./color-parts";
import { LayerCut } from "./layer-cut";
import { ReviewDrawing } from "./review-drawing";

/** With more triangles than this, parts are drawn without their creases. */
const MOST_CREASED = 400_000;

export type Fit = "plate" | "parts";

/** A sliced plate: its parts on the printer's bed, cut at a layer, with the slicer's supports. */
export class PlateView {
  readonly #view: Viewer;
  readonly #cut: LayerCut;
  #plate: Plate | undefined;
  #plateKey = "";
  #parts: ColorParts[] = [];
  /** What parts without a colour of their own are drawn in. */
  #color = "";
  readonly #review: ReviewDrawing;
  #fit: Fit = "plate";

  /**
   * Fails where the page can get no 3D context. `seen` is told of each picture, and `lost` why there will
   * be no more.
   */
  constructor(host: HTMLElement, cube: boolean, seen: () => void, lost: (why: Error) => void) {
    this.#view = new Viewer(host, { cube, label: "The plate in 3D" });
    this.#cut = new LayerCut(this.#view);
    this.#review = new ReviewDrawing(this.#view.scene);
    this.#view.parts = () => this.#parts.map(({ mesh }) => mesh);
    this.#view.shows = () => this.#framedBox();
    this.#view.seen = seen;
    this.#view.lost = lost;
  }

  get canvas(): HTMLCanvasElement {
    return this.#view.canvas;
  }

  /** The height of the highest part. */
  get top(): number {
    return Math.max(0, this.#partsBox()?.max.z ?? 0);
  }

  setColor(filament: string): void {
    this.#color = filament;
    this.#restyle();
  }

  setFit(fit: Fit): void {
    if (fit === this.#fit) return;
    this.#fit = fit;
    this.#view.shown(true);
  }

  setPlate(width: number, depth: number, look: BedLook | undefined): void {
    const key = [width, depth, look?.model, look?.texture].join();
    if (key === this.#plateKey) return;
    this.#plateKey = key;
    this.#plate?.dispose();
    this.#plate = this.#view.plate(width, depth, look);
    this.#view.scene.add(this.#plate.object);
    this.#cut.through(this.#parts, this.#plate);
    this.#view.shown();
  }

  setParts(stl: Uint8Array): void {
    const first = this.#parts.length === 0;
    const geometries = geometriesIn(stl);
    this.#dropParts();
    const { scene } = this.#view;
    const parts = Array.from(
      geometries,
      ([color, geometry]) => new ColorParts(scene, geometry, color, () => this.#cut.height),
    );
    this.#parts = parts;
    this.#restyle();
    this.#cut.through(this.#parts, this.#plate);
    setTimeout(() => this.#grow(parts));
    this.#view.shown(first);
  }

  /** Cuts away all above a height, or nothing. */
  setLayer(height: number | undefined): void {
    this.#cut.moveTo(height);
  }

  /** What the look at the slice found, and the slicer's supports, which are hidden at first. */
  setReview(review: ReviewGeometry | undefined): void {
    this.#review.set(review);
    this.#restyle();
  }

  showSupports(on: boolean): void {
    this.#review.showSupports(on);
    this.#restyle();
  }

  frame(): void {
    this.#view.frame();
  }

  dispose(): void {
    this.#plate?.dispose();
    this.#dropParts();
    this.#review.dispose();
    this.#cut.dispose();
    this.#view.dispose();
  }

  /** Finds the creases once the parts themselves have been drawn. */
  #grow(parts: ColorParts[]): void {
    const corners = parts.map(({ mesh }) => mesh.geometry.getAttribute("position").count);
    const triangles = corners.reduce((sum, count) => sum + count / 3, 0);
    if (parts !== this.#parts || triangles > MOST_CREASED) return;
    for (const one of parts) one.grow();
    this.#restyle();
  }

  /** While supports show, parts are seen through. */
  #restyle(): void {
    for (const one of this.#parts) one.show(this.#color, this.#review.supported);
    this.#view.draw();
  }

  #partsBox(): Box3 | undefined {
    const boxes = this.#parts.flatMap(({ mesh }) => mesh.geometry.boundingBox ?? []);
    return boxes.length > 0 ? boxes.reduce((all, box) => all.union(box), new Box3()) : undefined;
  }

  /** Nothing without parts, so that the plate alone is not drawn before them. */
  #framedBox(): Box3 | undefined {
    const parts = this.#partsBox();
    if (!parts || !this.#plate) return parts;
    const plate = this.#plate.box;
    if (this.#fit === "plate") return plate.union(parts);
    const box = parts.clone();
    const { x, y } = parts.getSize(new Vector3());
    const margin = 0.25 * Math.max(x, y) + 10;
    box.expandByVector(new Vector3(margin, margin, 0));
    for (const axis of ["x", "y"] as const) {
      box.min[axis] = Math.max(box.min[axis], plate.min[axis]);
      box.max[axis] = Math.min(box.max[axis], plate.max[axis]);
    }
    box.min.z = Math.min(box.min.z, 0);
    return box;
  }

  #dropParts(): void {
    for (const one of this.#parts) one.dispose();
    this.#parts = [];
  }
}
