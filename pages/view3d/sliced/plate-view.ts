import { Box3, Mesh, MeshBasicMaterial, Vector3 } from "three";
import { geometryIn } from "../../../geometry/part-mesh";
import type { ReviewGeometry } from "../../../protocol";
import { partColor } from "../../data/colors";
import { creaseColor, creaseSet } from "../creases";
import { partMaterial, SEE_THROUGH } from "../palette";
import { type BedLook, type Plate, THICKNESS } from "../plate";
import { Viewer } from "../viewer";
import { pickUnder } from "./cut-pick";
import { LayerCut } from "./layer-cut";
import { lidMaterial } from "./lid";
import { ReviewDrawing } from "./review-drawing";

/** With more triangles than this, parts are drawn without their creases. */
const MOST_CREASED = 400_000;

export type Fit = "plate" | "parts";

/** A sliced plate: its parts on the printer's bed, cut at a layer, with the slicer's supports. */
export class PlateView {
  readonly #view: Viewer;
  readonly #material = partMaterial(partColor(""));
  readonly #lidMaterial = lidMaterial();
  /** Takes up the depth before parts that are seen through, so that only their nearest faces show. */
  readonly #veilMaterial = new MeshBasicMaterial({
    colorWrite: false,
    transparent: true,
    polygonOffset: true,
    polygonOffsetFactor: 1,
    polygonOffsetUnits: 1,
  });
  readonly #cut: LayerCut;
  #plate: Plate | undefined;
  #plateKey = "";
  #parts: Mesh | undefined;
  #veil: Mesh | undefined;
  #which = "";
  #creases: ReturnType<typeof creaseSet> | undefined;
  readonly #review: ReviewDrawing;
  #fit: Fit = "plate";

  /** Fails where the page can get no 3D context. `seen` is told of each picture. */
  constructor(host: HTMLElement, cube: boolean, seen: () => void) {
    this.#view = new Viewer(host, { cube, label: "The plate in 3D" });
    this.#cut = new LayerCut(this.#view, this.#lidMaterial);
    this.#review = new ReviewDrawing(this.#view.scene);
    this.#view.parts = () => (this.#parts ? [this.#parts] : []);
    this.#view.shows = () => this.#framedBox();
    this.#view.seen = seen;
  }

  get canvas(): HTMLCanvasElement {
    return this.#view.canvas;
  }

  /** The height of the highest part. */
  get top(): number {
    return this.#parts?.geometry.boundingBox?.max.z ?? 0;
  }

  setColor(filament: string): void {
    this.#material.color.set(partColor(filament));
    this.#lidMaterial.color.copy(this.#material.color);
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

  /** Nothing is seen of another plate's parts while those of this one are read. */
  awaits(which: string): void {
    if (!this.#parts || which === this.#which) return;
    this.#dropParts();
    this.setReview(undefined);
    this.#cut.through(this.#parts, this.#plate);
    this.#view.renew();
  }

  /** `which` is the plate whose parts they are: the camera goes to another one's at once. */
  setParts(stl: Uint8Array, which: string): void {
    const geometry = geometryIn(stl);
    geometry.computeBoundingBox();
    this.#dropParts();
    const parts = new Mesh(geometry, this.#material);
    parts.renderOrder = 1;
    pickUnder(parts, () => this.#cut.height);
    this.#parts = parts;
    this.#veil = new Mesh(geometry, this.#veilMaterial);
    this.#veil.renderOrder = 0.5;
    this.#view.scene.add(parts.add(this.#veil));
    this.#restyle();
    this.#cut.through(this.#parts, this.#plate);
    setTimeout(() => this.#grow(parts));
    const fresh = which !== this.#which;
    this.#which = which;
    this.#view.shown(fresh);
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
    for (const material of [this.#material, this.#lidMaterial, this.#veilMaterial])
      material.dispose();
    this.#view.dispose();
  }

  /** Finds the creases once the parts themselves have been drawn. */
  #grow(parts: Mesh): void {
    const triangles = parts.geometry.getAttribute("position").count / 3;
    if (parts !== this.#parts || triangles > MOST_CREASED) return;
    this.#creases = creaseSet(parts.geometry);
    this.#creases.renderOrder = 1;
    this.#view.scene.add(this.#creases);
    this.#restyle();
  }

  /** While supports show, parts are seen through. */
  #restyle(): void {
    const through = this.#review.supported;
    if (this.#veil) this.#veil.visible = through;
    for (const material of [this.#material, this.#lidMaterial]) {
      if (material.transparent === through) continue;
      material.transparent = through;
      material.opacity = through ? SEE_THROUGH : 1;
      material.depthWrite = !through;
      material.needsUpdate = true;
    }
    if (this.#creases) {
      const { color, opacity } = creaseColor(this.#material.color);
      this.#creases.material.color.copy(color);
      this.#creases.material.opacity = opacity;
      this.#creases.visible = !through;
    }
    this.#view.draw();
  }

  /** Nothing without parts, so that the plate alone is not drawn before them. */
  #framedBox(): Box3 | undefined {
    const parts = this.#parts?.geometry.boundingBox;
    if (!parts || !this.#plate) return parts ?? undefined;
    const { width, depth } = this.#plate;
    const plate = new Box3(new Vector3(0, 0, -THICKNESS), new Vector3(width, depth, 0));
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
    this.#creases?.material.dispose();
    this.#creases?.removeFromParent();
    this.#creases = undefined;
    this.#parts?.removeFromParent();
    this.#parts?.geometry.dispose();
    this.#parts = undefined;
  }
}
