import {
  BufferAttribute,
  BufferGeometry,
  DoubleSide,
  Group,
  LineBasicMaterial,
  LineLoop,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
  PlaneGeometry,
  Sprite,
  SpriteMaterial,
  Vector3,
} from "three";
import type { MarkPlace } from "../../../../protocol";
import { textureOf } from "../../../view3d/drawn-texture";
import type { MarkShape } from "../../marks/item-marks.svelte";
import { type Box, nOf, originOf, uOf, vOf } from "../../marks/mark-place";
import { BORDER, MARK, MARK_BAD, paint, square } from "./mark-picture";

/** So far off its face a mark is drawn, in mm. */
const LIFT = 0.1;
/** The corner square's, the same on the screen from any distance. */
const HANDLE = 0.012;

/** Spans 0 to 1 both ways. */
const sheet = new PlaneGeometry().translate(0.5, 0.5, 0);
const unit = new BufferGeometry().setAttribute(
  "position",
  new BufferAttribute(new Float32Array([0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0]), 3),
);

/** One mark on its part: its words, and while it is edited its outline and the corner that sizes it. */
export class MarkDrawing {
  /** In the mark's frame, off its face. */
  readonly #group = new Group();
  // Words show through whatever stands before them.
  readonly #words = new Mesh(
    sheet,
    new MeshBasicMaterial({
      opacity: 0.85,
      transparent: true,
      side: DoubleSide,
      depthTest: false,
      depthWrite: false,
    }),
  );
  readonly #outline = new LineLoop(unit, new LineBasicMaterial({ depthWrite: false }));
  readonly #corner = new Sprite(
    new SpriteMaterial({
      depthTest: false,
      depthWrite: false,
      sizeAttenuation: false,
    }),
  );
  /** What the pictures show, which a move or another size leaves as they are. */
  #look = "";
  #seen = "";

  constructor() {
    this.#group.matrixAutoUpdate = false;
    this.#corner.scale.setScalar(HANDLE);
    [this.#words, this.#outline, this.#corner].forEach((piece, i) => {
      piece.renderOrder = 6 + i;
      // A press reaches the part under it.
      piece.raycast = () => {};
      this.#group.add(piece);
    });
    this.edited = false;
  }

  set edited(on: boolean) {
    this.#outline.visible = on;
    this.#corner.visible = on;
  }

  /** Tells whether anything looks otherwise now. */
  show(part: Object3D, { text, problem, place, box }: MarkShape): boolean {
    const color = problem ? MARK_BAD : MARK;
    const look = JSON.stringify([text, Math.round((1000 * box.w) / box.h), color]);
    const seen = JSON.stringify([look, ...frameOf(place), box]);
    if (seen === this.#seen && this.#group.parent === part) return false;
    part.add(this.#group);
    if (look !== this.#look) {
      this.#look = look;
      dress(this.#words.material, paint(text, box.w, box.h, place.capHeight, color));
      dress(this.#corner.material, square(color));
      this.#outline.material.color.set(color);
    }
    this.lay(place, box);
    this.#seen = seen;
    return true;
  }

  lay(place: MarkPlace, { w, h }: Box): void {
    const [u, v, n, origin] = frameOf(place);
    this.#group.matrix.makeBasis(u, v, n).setPosition(origin.addScaledVector(n, LIFT));
    this.#group.matrixWorldNeedsUpdate = true;
    const border = BORDER * place.capHeight;
    this.#words.position.set(-border, -border, 0);
    this.#words.scale.set(w + 2 * border, h + 2 * border, 1);
    this.#outline.scale.set(w, h, 1);
    this.#corner.position.set(w, h, 0);
    // It is to be laid back when it is shown next.
    this.#seen = "";
  }

  dispose(): void {
    this.#group.removeFromParent();
    for (const { material } of [this.#words, this.#corner]) {
      material.map?.dispose();
      material.dispose();
    }
    this.#outline.material.dispose();
  }
}

export const vector = ({ x, y, z }: { x: number; y: number; z: number }) => new Vector3(x, y, z);

function frameOf(place: MarkPlace): [u: Vector3, v: Vector3, n: Vector3, origin: Vector3] {
  return [vector(uOf(place)), vector(vOf(place)), vector(nOf(place)), vector(originOf(place))];
}

function dress(material: MeshBasicMaterial | SpriteMaterial, picture: HTMLCanvasElement): void {
  material.map?.dispose();
  // A material that had no picture is drawn by another program.
  material.needsUpdate = !material.map;
  material.map = textureOf(picture);
}
