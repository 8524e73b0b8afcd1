import {
  type Camera,
  type Plane,
  PMREMGenerator,
  type Scene,
  type Texture,
  WebGLRenderer,
  type WebGLRenderTarget,
} from "three";
import { RoomEnvironment } from "three/addons/environments/RoomEnvironment.js";

/** How far the light of the surroundings is blurred. */
const BLUR = 0.04;

export interface Picture {
  canvas: HTMLCanvasElement;
  scene: Scene;
  camera: Camera;
  /** Cut away what lies beyond them. */
  planes: Plane[];
}

/**
 * The page's one 3D context, from which every view takes its pictures. However many views there are,
 * shaders, surroundings and shared meshes are made ready once, and none of them loses its context to
 * another.
 */
export class Context {
  readonly #canvas = new OffscreenCanvas(1, 1);
  readonly #renderer = new WebGLRenderer({
    canvas: this.#canvas,
    alpha: true,
    antialias: true,
    stencil: true,
  });
  readonly #views = new Set<() => void>();
  #room: WebGLRenderTarget | undefined;

  constructor() {
    this.#renderer.setClearColor(0x000000, 0);
    // After the graphics hardware was reset, the library makes all but the surroundings anew.
    this.#canvas.addEventListener("contextrestored", () => this.#restored());
    this.#canvas.addEventListener("webglcontextrestored", () => this.#restored());
  }

  #restored(): void {
    this.#room = undefined;
    for (const redraw of this.#views) redraw();
  }

  /** The light of a neutral room. */
  get surroundings(): Texture {
    if (!this.#room) {
      const generator = new PMREMGenerator(this.#renderer);
      const room = new RoomEnvironment();
      this.#room = generator.fromScene(room, BLUR);
      room.dispose();
      generator.dispose();
    }
    return this.#room.texture;
  }

  /** Draws as large as the canvas is. */
  draw({ canvas, scene, camera, planes }: Picture): void {
    const { width, height } = canvas;
    // The view keeps its last picture meanwhile.
    if (this.#renderer.getContext().isContextLost()) return;
    if (this.#canvas.width !== width || this.#canvas.height !== height)
      this.#renderer.setSize(width, height, false);
    scene.environment = this.surroundings;
    this.#renderer.clippingPlanes = planes;
    this.#renderer.render(scene, camera);
    canvas
      .getContext("bitmaprenderer")
      ?.transferFromImageBitmap(this.#canvas.transferToImageBitmap());
  }

  /** `redraw` is called when pictures are to be made anew; gives back what ends the use. */
  use(redraw: () => void): () => void {
    this.#views.add(redraw);
    return () => {
      this.#views.delete(redraw);
      if (this.#views.size === 0) setTimeout(() => this.#views.size === 0 && this.#end(), KEPT_MS);
    };
  }

  #end(): void {
    if (context !== this) return;
    context = undefined;
    this.#renderer.dispose();
    this.#renderer.forceContextLoss();
  }
}

/** How long the context outlives the last view, in ms: the next one often opens soon. */
const KEPT_MS = 20_000;
let context: Context | undefined;

/** Fails where the page can get no 3D context. */
export function openContext(): Context {
  context ??= new Context();
  return context;
}
