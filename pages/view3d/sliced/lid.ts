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

/** What a lid is drawn in: only where the markers counted, and that is forgotten as it is drawn. */
export const lidMaterial = () =>
  new MeshStandardMaterial({
    roughness: 0.9,
    metalness: 0,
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
    colorWrite: false,
    depthWrite: false,
    depthTest: false,
    stencilWrite: true,
    stencilFunc: AlwaysStencilFunc,
    stencilFail: count,
    stencilZFail: count,
    stencilZPass: count,
  });
  const marks = new Mesh(mesh, material);
  marks.renderOrder = 1;
  return marks;
}

/**
 * Closes parts that are cut at a height. A line of sight that comes in through the cut meets more
 * backs than fronts below it: only there the lid is drawn.
 */
export class Lid {
  readonly object = new Group();
  readonly #markers: Mesh[];
  readonly #plane: Mesh;

  constructor(
    parts: BufferGeometry,
    material: Material,
    { width, depth }: { width: number; depth: number },
    height: number,
  ) {
    this.#markers = [
      marker(parts, BackSide, IncrementWrapStencilOp),
      marker(parts, FrontSide, DecrementWrapStencilOp),
    ];
    this.#plane = new Mesh(new PlaneGeometry(width, depth), material);
    this.#plane.position.set(width / 2, depth / 2, height - UNDER);
    this.#plane.renderOrder = 2;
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
