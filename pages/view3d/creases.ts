import {
  type BufferGeometry,
  Color,
  type ColorRepresentation,
  LineBasicMaterial,
  LineSegments,
  type Mesh,
  type MeshStandardMaterial,
} from "three";
import { creasesOf } from "../../geometry/crease-lines";
import { luminance } from "./palette";

const DARK = 0.12;
const LIGHT_GREY = new Color("#d0d5dc");

/** The lines' colour on a part of that colour, which they stand out from. */
export function creaseColor(part: Color): { color: Color; opacity: number } {
  return luminance(part) < DARK
    ? { color: part.clone().lerp(LIGHT_GREY, 0.7), opacity: 0.7 }
    : { color: part.clone().multiplyScalar(0.35), opacity: 0.5 };
}

/** The lines along the creases of one part in a view. */
export class Creases {
  readonly #mesh: Mesh;
  readonly #material: MeshStandardMaterial;
  readonly #again: () => void;
  #lines: LineSegments<BufferGeometry, LineBasicMaterial> | undefined;
  /** The mesh that the lines are of. */
  #of: BufferGeometry | undefined;
  #grown = false;
  #waiting = false;
  #gone = false;

  /** `again` is told when the lines may be shown that `show` kept back. */
  constructor(mesh: Mesh, material: MeshStandardMaterial, again: () => void) {
    this.#mesh = mesh;
    this.#material = material;
    this.#again = again;
  }

  /** The mesh is another part's now. */
  reset(): void {
    this.#grown = false;
  }

  /**
   * Draws them in a colour at once. Without one they get the part's own, but only after the part
   * itself has been seen; `ready` says that the mesh is the part and not what stands in for it.
   */
  show(color: ColorRepresentation | undefined, ready: boolean): void {
    if (color === undefined && !this.#grown) {
      if (this.#lines) this.#lines.visible = false;
      if (ready) this.#grow();
      return;
    }
    const look =
      color === undefined
        ? creaseColor(this.#material.color)
        : { color: new Color(color), opacity: 1 };
    const lines = this.#made();
    lines.material.color.copy(look.color);
    lines.material.opacity = look.opacity;
    lines.visible = true;
  }

  dispose(): void {
    this.#gone = true;
    this.#drop();
  }

  #grow(): void {
    if (this.#waiting) return;
    this.#waiting = true;
    setTimeout(() => {
      this.#waiting = false;
      if (this.#gone) return;
      this.#grown = true;
      this.#again();
    });
  }

  #made() {
    const { geometry } = this.#mesh;
    if (this.#lines && this.#of === geometry) return this.#lines;
    this.#drop();
    this.#lines = creaseSet(geometry);
    this.#of = geometry;
    this.#mesh.add(this.#lines);
    return this.#lines;
  }

  #drop(): void {
    // What they are drawn from is shared.
    this.#lines?.removeFromParent();
    this.#lines?.material.dispose();
    this.#lines = undefined;
  }
}

/** The lines of a mesh, in a material of their own. */
export function creaseSet(mesh: BufferGeometry) {
  const lines = new LineSegments(creasesOf(mesh), new LineBasicMaterial({ transparent: true }));
  lines.raycast = () => {};
  return lines;
}
