import { type BufferGeometry, Mesh, MeshBasicMaterial, type Scene } from "three";
import { partColor } from "../../data/colors";
import { creaseColor, creaseSet } from "../creases";
import { partMaterial, SEE_THROUGH } from "../palette";
import { pickUnder } from "./cut-pick";
import { lidMaterial } from "./lid";

/** The parts on a sliced plate that print in one colour. */
export class ColorParts {
  readonly mesh: Mesh;
  /** What closes them where they are cut. */
  readonly lidMaterial = lidMaterial();
  readonly #material = partMaterial(partColor(""));
  /** Takes up the depth before parts that are seen through, so that only their nearest faces show. */
  readonly #veil: Mesh<BufferGeometry, MeshBasicMaterial>;
  #creases: ReturnType<typeof creaseSet> | undefined;
  readonly #scene: Scene;
  readonly #ownColor: string;

  /** Without a colour of their own they take the plate's; `cut` is the height they are cut at. */
  constructor(scene: Scene, geometry: BufferGeometry, ownColor: string, cut: () => number) {
    this.#scene = scene;
    this.#ownColor = ownColor;
    geometry.computeBoundingBox();
    this.mesh = new Mesh(geometry, this.#material);
    this.mesh.renderOrder = 1;
    pickUnder(this.mesh, cut);
    const behind = { polygonOffset: true, polygonOffsetFactor: 1, polygonOffsetUnits: 1 };
    const veil = new MeshBasicMaterial({ colorWrite: false, transparent: true, ...behind });
    this.#veil = new Mesh(geometry, veil);
    this.#veil.renderOrder = 0.5;
    scene.add(this.mesh.add(this.#veil));
  }

  /** Finds the creases, which takes a while. */
  grow(): void {
    this.#creases = creaseSet(this.mesh.geometry);
    this.#creases.renderOrder = 1;
    this.#scene.add(this.#creases);
  }

  /** `through` has them seen through. */
  show(plateColor: string, through: boolean): void {
    const { color } = this.#material;
    color.set(partColor(this.#ownColor || plateColor));
    this.lidMaterial.color.copy(color);
    this.#veil.visible = through;
    for (const material of [this.#material, this.lidMaterial]) {
      material.opacity = through ? SEE_THROUGH : 1;
      material.depthWrite = !through;
    }
    if (this.#material.transparent !== through) {
      this.#material.transparent = through;
      this.#material.needsUpdate = true;
    }
    if (!this.#creases) return;
    const lines = creaseColor(color);
    this.#creases.material.color.copy(lines.color);
    this.#creases.material.opacity = lines.opacity;
    this.#creases.visible = !through;
  }

  dispose(): void {
    this.#creases?.material.dispose();
    this.#creases?.removeFromParent();
    this.mesh.removeFromParent();
    this.mesh.geometry.dispose();
    for (const material of [this.#material, this.lidMaterial, this.#veil.material])
      material.dispose();
  }
}
