/*
 * Draws a review into a scene it is given: found overhangs as tinted patches and supports as
 * lines. Each new review replaces the drawn objects and their geometries, while the two materials
 * are kept until the end. Whether supports are showing is read back from the lines themselves, and
 * the plate view uses that to decide if parts are seen through.
 */
import {
  type BufferGeometry,
  DoubleSide,
  LineBasicMaterial,
  LineSegments,
  Mesh,
  MeshBasicMaterial,
  type Scene,
} from "three";
import type { ReviewGeometry } from "../../../protocol";
import { SUPPORT } from "../supports/layer";
import { OVERHANG } from "../supports/overhang-tints";
import { supportLines } from "../supports/review";
import { patchesOf } from "./patches";

type Drawn = Mesh<BufferGeometry> | LineSegments<BufferGeometry>;

/** What the look at a slice found hanging, and the slicer's own supports. */
export class ReviewDrawing {
  readonly #scene: Scene;
  // Without a test of depth they show through the parts.
  readonly #patch = new MeshBasicMaterial({
    color: OVERHANG,
    transparent: true,
    opacity: 0.55,
    depthTest: false,
    depthWrite: false,
    side: DoubleSide,
  });
  readonly #toolpath = new LineBasicMaterial({ color: SUPPORT, transparent: true, opacity: 0.9 });
  #patches: Drawn | undefined;
  #supports: Drawn | undefined;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** There are supports and they are seen. */
  get supported(): boolean {
    return this.#supports?.visible === true;
  }

  /** Draws another review, its supports hidden. */
  set(review: ReviewGeometry | undefined): void {
    this.#drop();
    const patches = patchesOf(review?.findings ?? []);
    if (patches) {
      this.#patches = new Mesh(patches, this.#patch);
      // After the parts at 1 and the lids just above it, so that neither is painted over the
      // patches.
      this.#patches.renderOrder = 2;
      this.#scene.add(this.#patches);
    }
    const lines = supportLines(review);
    if (lines) {
      // Keeps the default render order of 0: the lines are drawn before the parts' veil at 0.5
      // fills the depth, which would otherwise hide them behind parts that are seen through.
      this.#supports = new LineSegments(lines, this.#toolpath);
      this.#supports.visible = false;
      this.#scene.add(this.#supports);
    }
  }

  showSupports(on: boolean): void {
    // Without supports the wish is not remembered, so it has to be told again after `set`.
    if (this.#supports) this.#supports.visible = on;
  }

  dispose(): void {
    this.#drop();
    this.#patch.dispose();
    this.#toolpath.dispose();
  }

  #drop(): void {
    for (const drawn of [this.#patches, this.#supports]) {
      // Only the geometry goes here, as the next review is drawn in the same materials.
      drawn?.removeFromParent();
      drawn?.geometry.dispose();
    }
    this.#patches = undefined;
    this.#supports = undefined;
  }
}
