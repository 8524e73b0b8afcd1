import {
  AlwaysStencilFunc,
  BackSide,
  type BufferGeometry,
  DecrementWrapStencilOp,
  FrontSide,
  Group,
  IncrementWrapStencilOp,
  type Material,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  NotEqualStencilFunc,
  PlaneGeometry,
  ReplaceStencilOp,
  type Side,
  type StencilOp,
  type WebGLRenderer,
} from "three";

/** So far under the cut, in mm, that the cut leaves it. */
const UNDER = 0.002;

/** Lids are drawn one after another, after the parts, whose order is 1, and before what is at 2. */
const STEP = 0.001;

/** What a lid is drawn in: only where the markers counted, and that is forgotten as it is drawn. */
export const lidMaterial = () =>
  new MeshStandardMaterial({
    roughness: 0.9,
    metalness: 0,
    // Those are drawn last, each after its own markers.
    transparent: true,
    stencilWrite: true,
    stencilRef: 0,
    stencilFunc: NotEqualStencilFunc,
    stencilFail: ReplaceStencilOp,
    stencilZFail: ReplaceStencilOp,
    stencilZPass: ReplaceStencilOp,
  });

/** Counts a mesh's faces of one side at each pixel, without a trace in the picture. */
function marker(mesh: BufferGeometry, side: Side, count: StencilOp): Mesh {
  const material = new MeshBasicMaterial({
    side,
    transparent: true,
    colorWrite: false,
    depthWrite: false,
    depthTest: false,
    stencilWrite: true,
    stencilFunc: AlwaysStencilFunc,
    stencilFail: count,
    stencilZFail: count,
    stencilZPass: count,
  });
  return new Mesh(mesh, material);
}

/**
 * Closes parts that are cut at a height. A line of sight that comes in through the cut meets more
 * backs than fronts below it: only there the lid is drawn.
 */
export class Lid {
  readonly object = new Group();
  readonly #markers: Mesh[];
  readonly #plane: Mesh;

  /** `place` tells it from other lids over the same cut. */
  constructor(
    parts: BufferGeometry,
    material: Material,
    { width, depth }: { width: number; depth: number },
    height: number,
    place: number,
  ) {
    this.#markers = [
      marker(parts, BackSide, IncrementWrapStencilOp),
      marker(parts, FrontSide, DecrementWrapStencilOp),
    ];
    this.#plane = new Mesh(new PlaneGeometry(width, depth), material);
    this.#plane.position.set(width / 2, depth / 2, height - UNDER);
    const order = 1 + (2 * place + 1) * STEP;
    for (const marks of this.#markers) marks.renderOrder = order;
    this.#plane.renderOrder = order + STEP;
    this.#plane.onAfterRender = (renderer) => (renderer as WebGLRenderer).clearStencil();
    this.object.add(...this.#markers, this.#plane);
  }

  moveTo(height: number): void {
    this.#plane.position.z = height - UNDER;
  }

  dispose(): void {
    this.object.removeFromParent();
    for (const { material } of this.#markers) (material as Material).dispose();
    this.#plane.geometry.dispose();
  }
}
