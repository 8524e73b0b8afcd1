import {
  Box3,
  BoxGeometry,
  BufferGeometry,
  Float32BufferAttribute,
  Group,
  LineBasicMaterial,
  LineSegments,
  type Material,
  Mesh,
  MeshStandardMaterial,
  type Texture,
} from "three";
import { type Outline, outlines, pictures } from "./bed-models";
import { grid, palette } from "./palette";

/** The hashes of a printer's own bed: its model and the picture on top. */
export interface BedLook {
  model: string;
  texture: string;
}

/** The slab of a plate that has no model, in mm. */
export const THICKNESS = 3;

const hitsNothing = () => {};

/** A build plate: printable from (0, 0) to (width, depth), its top at 0. */
export class Plate {
  readonly width: number;
  readonly depth: number;
  readonly object = new Group();
  /** What of it a ray can hit. */
  readonly slab: Mesh;
  readonly #changed: () => void;
  readonly #left: () => void;
  #flat: BufferGeometry | undefined;
  #picture: Mesh | undefined;
  #grid: LineSegments;
  #gone = false;

  /** `changed` is told when the bed's model or picture came later; `left` once it is disposed. */
  constructor(
    width: number,
    depth: number,
    material: Material,
    look: BedLook | undefined,
    dark: boolean,
    changed: () => void,
    left = () => {},
  ) {
    this.width = width;
    this.depth = depth;
    this.#changed = changed;
    this.#left = left;
    this.#flat = new BoxGeometry(width, depth, THICKNESS);
    this.slab = new Mesh(this.#flat, material);
    this.slab.position.set(width / 2, depth / 2, -THICKNESS / 2);
    this.#grid = gridLines(width, depth, dark);
    this.object.add(this.slab, this.#grid);
    if (look?.model) void this.#dress(look);
  }

  /** All that its slab, or the printer's own bed, takes up. */
  get box(): Box3 {
    return new Box3().setFromObject(this.slab);
  }

  theme(dark: boolean): void {
    this.#dropGrid();
    this.#grid = gridLines(this.width, this.depth, dark);
    this.object.add(this.#grid);
  }

  dispose(): void {
    this.#gone = true;
    this.#flat?.dispose();
    // The bed's model and picture are shared with other plates.
    (this.#picture?.material as Material | undefined)?.dispose();
    this.#dropGrid();
    this.object.removeFromParent();
    this.#left();
  }

  async #dress(look: BedLook): Promise<void> {
    const ready = outlines.now(look.model);
    if (ready) return this.#lay(ready, look);
    const outline = await outlines.load(look.model);
    if (!outline || this.#gone) return;
    void this.#lay(outline, look);
    this.#changed();
  }

  async #lay({ geometry, top }: Outline, { texture }: BedLook): Promise<void> {
    this.slab.geometry = geometry;
    this.slab.position.set(0, 0, 0);
    this.#flat?.dispose();
    this.#flat = undefined;
    if (!texture) return;
    const ready = pictures.now(texture);
    if (ready) return this.#cover(top, ready);
    const picture = await pictures.load(texture);
    if (!picture || this.#gone) return;
    this.#cover(top, picture);
    this.#changed();
  }

  #cover(top: BufferGeometry, map: Texture): void {
    const material = new MeshStandardMaterial({
      map,
      roughness: 0.92,
      metalness: 0,
      transparent: true,
      depthWrite: false,
      // It lies exactly on the model's faces.
      polygonOffset: true,
      polygonOffsetFactor: -1,
      polygonOffsetUnits: -1,
    });
    this.#picture = new Mesh(top, material);
    this.#picture.raycast = hitsNothing;
    this.#picture.renderOrder = -1;
    this.object.add(this.#picture);
  }

  #dropGrid(): void {
    this.#grid.removeFromParent();
    this.#grid.geometry.dispose();
    (this.#grid.material as Material).dispose();
  }
}

/** A line every 10 mm inside the plate, stronger every 50. */
function gridLines(width: number, depth: number, dark: boolean): LineSegments {
  const faint: number[] = [];
  const strong: number[] = [];
  const height = 0.05;
  const linesAt = (at: number) => (at % 50 === 0 ? strong : faint);
  for (let x = 10; x < width; x += 10) linesAt(x).push(x, 0, height, x, depth, height);
  for (let y = 10; y < depth; y += 10) linesAt(y).push(0, y, height, width, y, height);
  const shades = grid(palette(dark).plate);
  const colors = [
    ...faint.flatMap((_, i) => (i % 3 ? [] : shades.faint.toArray())),
    ...strong.flatMap((_, i) => (i % 3 ? [] : shades.strong.toArray())),
  ];
  const geometry = new BufferGeometry()
    .setAttribute("position", new Float32BufferAttribute([...faint, ...strong], 3))
    .setAttribute("color", new Float32BufferAttribute(colors, 3));
  // Transparent things are drawn last: so the lines lie over the bed's picture.
  const material = new LineBasicMaterial({ vertexColors: true, transparent: true });
  const lines = new LineSegments(geometry, material);
  lines.raycast = hitsNothing;
  return lines;
}
