import {
  DoubleSide,
  Group,
  LineBasicMaterial,
  LineSegments,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
  Quaternion,
} from "three";
import type { SupportRequest } from "../../../geometry/held-triangles";
import type { ReviewGeometry } from "../../../protocol";
import { type Drawn, Estimates, keyOf, liesAlike } from "./drawn-estimates";
import { supportLines } from "./review";

export const SUPPORT = 0x1f8fff;

const ORDER = 3;

interface Waiting {
  host: Object3D;
  wanted: SupportRequest;
  key: string;
}

interface Placed extends Waiting {
  group: Group;
  drawn: Drawn;
}

/** The supports of a view: an estimate under each part, or the slicer's own of a sliced plate. */
export class SupportLayer {
  readonly #redraw: () => void;
  readonly #placed = new Map<string, Placed>();
  readonly #waiting = new Map<string, Waiting>();
  readonly #estimates = new Estimates();
  readonly #slices = new Map<Object3D, { key: string; lines: LineSegments }>();
  #on = false;
  #dragging = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  // Without a test of depth they show through the part that they hold.
  readonly #body = new MeshBasicMaterial({
    color: SUPPORT,
    transparent: true,
    opacity: 0.3,
    side: DoubleSide,
    depthTest: false,
    depthWrite: false,
  });
  readonly #outline = line(0.85);
  readonly #toolpath = line(0.35);

  constructor(redraw: () => void) {
    this.#redraw = redraw;
  }

  get shown(): boolean {
    return this.#on;
  }

  show(on: boolean): void {
    this.#on = on;
    for (const { group } of this.#placed.values()) group.visible = on;
    this.#showSlices();
  }

  /** The estimate that a part is to carry on its mesh, or none. It is made in a later turn of the page. */
  part(id: string, host: Object3D, wanted: SupportRequest | undefined): void {
    if (!wanted || !this.#on) {
      this.gone(id);
      return;
    }
    const key = keyOf(wanted);
    const placed = this.#placed.get(id);
    if (placed?.key === key && placed.host === host) {
      this.#waiting.delete(id);
      return;
    }
    // Under a brush the old estimate stays until there is a new one: it would flicker.
    if (placed && !(placed.host === host && liesAlike(placed.wanted, wanted))) this.#take(id);
    this.#waiting.set(id, { host, wanted, key });
    this.#schedule();
  }

  /** The part has left the view. */
  gone(id: string): void {
    this.#waiting.delete(id);
    this.#take(id);
  }

  /** The slicer's own supports on a plate, drawn once for each key; or none. */
  slice(plate: Object3D, key: string, geometry: ReviewGeometry | undefined): void {
    if (geometry && this.#slices.get(plate)?.key === key) return;
    this.dropLines(plate);
    const drawing = supportLines(geometry);
    if (!drawing) return;
    const lines = unpicked(new LineSegments(drawing, this.#toolpath));
    plate.add(lines);
    this.#slices.set(plate, { key, lines });
    this.#showSlices();
  }

  /** Puts the slicer's supports away while a part is dragged from where it was sliced. */
  hideSlices(hidden: boolean): void {
    this.#dragging = hidden;
    this.#showSlices();
  }

  dropLines(plate: Object3D): void {
    const slice = this.#slices.get(plate);
    if (!slice) return;
    slice.lines.removeFromParent();
    slice.lines.geometry.dispose();
    this.#slices.delete(plate);
    this.#redraw();
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.#waiting.clear();
    for (const id of this.#placed.keys()) this.#take(id);
    for (const plate of this.#slices.keys()) this.dropLines(plate);
    this.#estimates.dispose();
    for (const material of [this.#body, this.#outline, this.#toolpath]) material.dispose();
  }

  #showSlices(): void {
    for (const { lines } of this.#slices.values()) lines.visible = this.#on && !this.#dragging;
    this.#redraw();
  }

  /** Takes a part's estimate off it; the drawing is kept for when it is wanted again. */
  #take(id: string): void {
    const placed = this.#placed.get(id);
    if (!placed) return;
    placed.group.removeFromParent();
    placed.drawn.users--;
    this.#placed.delete(id);
    this.#redraw();
  }

  /** One estimate a turn, so that the page answers in between. */
  #schedule(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      const [next] = this.#waiting;
      if (!next) return;
      this.#waiting.delete(next[0]);
      if (this.#waiting.size > 0) this.#schedule();
      this.#hang(...next);
    });
  }

  #hang(id: string, { host, wanted, key }: Waiting): void {
    this.#take(id);
    const drawn = this.#estimates.carry(key, wanted);
    const group = new Group();
    // The estimate stands upright, while the part's mesh is turned.
    const { x, y, z, w } = wanted.turn;
    group.quaternion.copy(new Quaternion(x, y, z, w).invert());
    group.add(
      unpicked(new Mesh(drawn.body, this.#body)),
      unpicked(new LineSegments(drawn.lines, this.#outline)),
    );
    group.visible = this.#on;
    host.add(group);
    this.#placed.set(id, { host, wanted, key, group, drawn });
    this.#redraw();
  }
}

const line = (opacity: number) =>
  new LineBasicMaterial({ color: SUPPORT, transparent: true, opacity, depthTest: false });

function unpicked<T extends Object3D>(drawing: T): T {
  drawing.renderOrder = ORDER;
  drawing.raycast = () => {};
  return drawing;
}
