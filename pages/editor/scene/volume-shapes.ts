import { DoubleSide, Mesh, MeshBasicMaterial } from "three";
import { creaseSet } from "../../view3d/creases";
import { readPart } from "./part-reads";
import type { Volume } from "./records";
import { lookOf } from "./volume-looks";

type Shape = Mesh<Mesh["geometry"], MeshBasicMaterial>;

/** The extra shapes of one part, faint on its mesh. */
export class VolumeShapes {
  readonly #mesh: Mesh;
  readonly #drawn: () => void;
  #key = "";
  #shapes: { fill: Shape; outline: ReturnType<typeof creaseSet> }[] = [];

  /** `drawn` is told when one came later. */
  constructor(mesh: Mesh, drawn: () => void) {
    this.#mesh = mesh;
    this.#drawn = drawn;
  }

  show(volumes: readonly Volume[]): void {
    const key = volumes.map(({ id, kind, sha }) => [id, kind, sha].join()).join(";");
    if (key === this.#key) return;
    this.dispose();
    this.#key = key;
    for (const volume of volumes) this.#add(volume, key);
  }

  async #add({ kind, sha }: Volume, key: string): Promise<void> {
    const volume = await readPart(sha, () => key === this.#key);
    if (!volume) return;
    const { color } = lookOf(kind);
    const material = new MeshBasicMaterial({
      color,
      opacity: 0.22,
      transparent: true,
      side: DoubleSide,
      depthWrite: false,
    });
    const fill = new Mesh(volume.geometry, material);
    const outline = creaseSet(volume.geometry);
    outline.material.color.set(color);
    outline.material.opacity = 0.8;
    fill.renderOrder = 1;
    outline.renderOrder = 1;
    this.#mesh.add(fill, outline);
    this.#shapes.push({ fill, outline });
    this.#drawn();
  }

  /** What the shapes are drawn from is shared with others. */
  dispose(): void {
    this.#key = "";
    for (const { fill, outline } of this.#shapes) {
      for (const drawing of [fill, outline]) {
        drawing.removeFromParent();
        drawing.material.dispose();
      }
    }
    this.#shapes = [];
  }
}
