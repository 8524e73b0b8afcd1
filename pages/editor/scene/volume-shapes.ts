import { DoubleSide, Mesh, MeshBasicMaterial } from "three";
import { creaseSet } from "../../view3d/creases";
import { readPart } from "./part-reads";
import type { Volume } from "./records";
import { lookOf } from "./volume-looks";

interface Shape {
  fill: Mesh<Mesh["geometry"], MeshBasicMaterial>;
  outline: ReturnType<typeof creaseSet>;
}

/** The extra shapes of one part, faint on its mesh. */
export class VolumeShapes {
  readonly #mesh: Mesh;
  readonly #drawn: () => void;
  #key = "";
  /** Another list whenever others are shown: one that comes late is for the list that asked for it. */
  #shapes: Shape[] = [];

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
    for (const volume of volumes) void this.#add(volume, this.#shapes);
  }

  async #add({ kind, sha }: Volume, shapes: Shape[]): Promise<void> {
    const volume = await readPart(sha, () => shapes === this.#shapes);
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
    shapes.push({ fill, outline });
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
