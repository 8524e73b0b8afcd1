import { BoxGeometry, Group, Mesh, MeshBasicMaterial, MeshStandardMaterial } from "three";
import type { Rectangle } from "../../../engine/records";
import type { Plate } from "../../view3d/plate";
import type { Corner } from "../../view3d/plate-rows";
import type { Viewer } from "../../view3d/viewer";
import type { PlateShape, PlateSpec } from "./records";

const RED = "#FF3B30";
const TOWER = "#8E8E93";
/** Areas are drawn as thin as this, in mm. */
const THIN = 0.2;

const none: PlateShape = { width: 0, depth: 0, height: 0, keepOut: [], gap: 0, look: undefined };

type Box = Mesh<BoxGeometry, MeshBasicMaterial | MeshStandardMaterial>;

/** A plate in the scene and all that stands on it. It may come to show another plate of the bed. */
export class PlateSlot {
  id = "";
  name = "";
  parts = 0;
  slice: PlateSpec["slice"];
  shape = none;
  at: Corner = { x: 0, y: 0 };
  /** The prime tower's place, as the last check gave it. */
  tower: Rectangle | undefined;
  /** What is in it lies in mm on the plate. */
  readonly group = new Group();
  readonly #view: Viewer;
  #plate: Plate | undefined;
  #keepOuts: Box[] = [];
  #towers: Box[] = [];
  #towerTall = 0;

  constructor(view: Viewer) {
    this.#view = view;
    view.scene.add(this.group);
  }

  stand(at: Corner): void {
    this.at = at;
    this.group.position.set(at.x, at.y, 0);
  }

  take(shape: PlateShape): void {
    const was = this.shape;
    this.shape = shape;
    if (!this.#plate || !looksAlike(was, shape)) this.#draw();
  }

  #draw(): void {
    const { width, depth, look, keepOut } = this.shape;
    this.#plate?.dispose();
    this.#plate = this.#view.plate(width, depth, look);
    this.group.add(this.#plate.object);
    free(this.#keepOuts);
    this.#keepOuts = keepOut.map((area) => flat(area, RED, 0.28));
    this.#put(this.#keepOuts);
  }

  /** Draws the prime tower as high as the tallest part; tells whether anything is different. */
  showTower(room: Rectangle | undefined, tall: number): boolean {
    const isSame = JSON.stringify(room) === JSON.stringify(this.tower);
    if (isSame && (!room || tall === this.#towerTall)) return false;
    this.tower = room;
    this.#towerTall = tall;
    free(this.#towers);
    this.#towers = room ? [flat(room, TOWER, 0.22), block(room, tall)] : [];
    this.#put(this.#towers);
    return true;
  }

  #put(boxes: Box[]): void {
    if (boxes.length > 0) this.group.add(...boxes);
  }

  dispose(): void {
    free(this.#keepOuts);
    free(this.#towers);
    this.#plate?.dispose();
    this.group.removeFromParent();
  }
}

/** Shapes come anew with every answer of the server. */
function looksAlike(a: PlateShape, b: PlateShape): boolean {
  const seen = ({ width, depth, keepOut, look }: PlateShape) =>
    JSON.stringify([width, depth, keepOut, look]);
  return a === b || seen(a) === seen(b);
}

function flat({ x0, y0, x1, y1 }: Rectangle, color: string, opacity: number): Box {
  const material = new MeshBasicMaterial({ color, opacity, transparent: true, depthWrite: false });
  const box = new Mesh(new BoxGeometry(x1 - x0, y1 - y0, THIN), material);
  box.position.set((x0 + x1) / 2, (y0 + y1) / 2, THIN / 2);
  return box;
}

/** The tower itself, with some room around it. */
function block({ x0, y0, x1, y1 }: Rectangle, tall: number): Box {
  const width = Math.min(35, x1 - x0 - 8);
  const depth = Math.max(10, y1 - y0 - 10);
  const material = new MeshStandardMaterial({
    color: TOWER,
    opacity: 0.45,
    transparent: true,
    roughness: 0.9,
  });
  const tower = new Mesh(new BoxGeometry(width, depth, tall), material);
  tower.position.set(x0 + 4 + width / 2, y0 + 4 + depth / 2, tall / 2);
  return tower;
}

function free(boxes: Box[]): void {
  for (const box of boxes) {
    box.removeFromParent();
    box.geometry.dispose();
    box.material.dispose();
  }
}
