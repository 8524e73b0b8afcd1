import {
  type Camera,
  type Material,
  NeutralToneMapping,
  type Object3D,
  type Plane,
  type Scene,
  WebGLRenderer,
} from "three";

/** How long the context outlives the last view, in ms: the next one often opens soon. */
const KEPT_MS = 20_000;
/** After so long, in ms, a lost context does not come back by itself. */
const LOST_MS = 5000;
/** Chromium gives up for good what has crashed several times. */
const NO_GRAPHICS =
  "This computer’s graphics do not draw in 3D now. If trying again does not help, quit quarn and start it anew.";

export interface Picture {
  /** In the screen's own pixels. */
  width: number;
  height: number;
  scene: Scene;
  camera: Camera;
  /** Cut away what lies beyond them. */
  planes?: Plane[];
  /** What is left out of the picture, asked when that is drawn. */
  without?: () => readonly Object3D[];
  /** Told the picture once it is drawn. */
  take: (image: ImageBitmap) => void;
}

interface User {
  /** The picture is to be made anew. */
  redraw?: (() => void) | undefined;
  /** There will be no more pictures from this context. */
  lost?: ((why: Error) => void) | undefined;
}

/**
 * Once the page shows what it was handed. Without graphics hardware the page copies it by itself, and
 * would wait for a picture that is begun before.
 */
const onPage = () =>
  new Promise<void>((done) => {
    requestAnimationFrame(() => setTimeout(done));
    // A hidden page shows nothing.
    setTimeout(done, 100);
  });

/** The library's own words for why it cannot draw are for programmers. */
function rendererOn(canvas: OffscreenCanvas): WebGLRenderer {
  try {
    return new WebGLRenderer({ canvas, alpha: true, antialias: true, stencil: true });
  } catch (cause) {
    throw new Error(NO_GRAPHICS, { cause });
  }
}

/**
 * The page's one 3D context, from which every view takes its pictures. However many views there are,
 * shaders and shared meshes are made ready once, and none of them loses its context to another.
 */
class Context {
  readonly #canvas = new OffscreenCanvas(1, 1);
  readonly #renderer: WebGLRenderer;
  /** Without graphics hardware, a picture takes long and whoever takes it before it is done waits. */
  readonly #quick: boolean;
  readonly #users = new Map<object, User>();
  /** What is still to be drawn, the newest for each who asked. */
  readonly #asked = new Map<object, Picture>();
  #busy = false;
  /** Ends it once nobody has used it for a while. */
  #ending: ReturnType<typeof setTimeout> | undefined;
  /** Tells its users once it does not come back. */
  #losing: ReturnType<typeof setTimeout> | undefined;
  /** How many things, and cuts through them, each scene had when its shaders were last made. */
  readonly #made = new WeakMap<Scene, string>();

  constructor() {
    this.#renderer = rendererOn(this.#canvas);
    const gl = this.#renderer.getContext();
    const names = gl.getExtension("WEBGL_debug_renderer_info");
    const name = names ? String(gl.getParameter(names.UNMASKED_RENDERER_WEBGL)) : "";
    this.#quick = !/software|swiftshader|llvmpipe|basic render/i.test(name);
    this.#renderer.setClearColor(0x000000, 0);
    // Bright parts keep their shades.
    this.#renderer.toneMapping = NeutralToneMapping;
    this.#canvas.addEventListener("webglcontextlost", () => {
      this.#losing = setTimeout(() => this.#giveUp(), LOST_MS);
    });
    // After the graphics hardware was reset. The library has made its own things anew by then.
    this.#canvas.addEventListener("webglcontextrestored", () => {
      clearTimeout(this.#losing);
      for (const { redraw } of this.#users.values()) redraw?.();
      this.#next();
    });
  }

  /** Draws at once, but where new shaders are needed and without hardware. */
  draw(user: object, picture: Picture): void {
    this.#asked.set(user, picture);
    this.#next();
  }

  #next(): void {
    const [next] = this.#asked;
    // While the context is lost, views keep their last picture.
    if (!next || this.#busy || this.#renderer.getContext().isContextLost()) return;
    const [user, picture] = next;
    if (this.#needsShaders(picture)) {
      void this.#wait(this.#compiled(picture));
      return;
    }
    this.#asked.delete(user);
    this.#render(picture);
    const hand = () => {
      if (!this.#renderer.getContext().isContextLost())
        picture.take(this.#canvas.transferToImageBitmap());
      // Drawn anew once that can be, but not for who has left or asked for another one since.
      else if (this.#users.has(user) && !this.#asked.has(user)) this.#asked.set(user, picture);
    };
    if (this.#quick) {
      hand();
      this.#next();
    } else void this.#wait(this.#done().then(hand).then(onPage));
  }

  async #wait(work: Promise<unknown>): Promise<void> {
    this.#busy = true;
    try {
      await work;
    } finally {
      this.#busy = false;
      this.#next();
    }
  }

  /** Begins to make the shaders that no picture has needed yet, and tells whether there are any. */
  #needsShaders({ scene, camera, planes = [] }: Picture): boolean {
    let things = 0;
    scene.traverse((thing) => {
      things++;
      // What is not lit has the very colour that it was given.
      const { material } = thing as { material?: Material };
      if (material && !("roughness" in material)) material.toneMapped = false;
    });
    const kind = `${things}/${planes.length}`;
    if (this.#made.get(scene) === kind) return false;
    this.#made.set(scene, kind);
    const { info } = this.#renderer;
    const newest = info.programs?.at(-1);
    this.#renderer.clippingPlanes = planes;
    this.#renderer.compile(scene, camera);
    return info.programs?.at(-1) !== newest;
  }

  /** Lets the page go on while they are made. */
  async #compiled({ scene, camera }: Picture): Promise<void> {
    if (this.#quick) await this.#renderer.compileAsync(scene, camera);
    await this.#done();
  }

  #render({ width, height, scene, camera, planes = [], without }: Picture): void {
    if (this.#canvas.width !== width || this.#canvas.height !== height)
      this.#renderer.setSize(width, height, false);
    this.#renderer.clippingPlanes = planes;
    const hidden = without?.().filter(({ visible }) => visible) ?? [];
    for (const one of hidden) one.visible = false;
    this.#renderer.render(scene, camera);
    for (const one of hidden) one.visible = true;
  }

  /** Once all that was asked of the graphics hardware is done. */
  #done(): Promise<void> {
    const gl = this.#renderer.getContext() as WebGL2RenderingContext;
    const fence = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
    gl.flush();
    return new Promise((done) => {
      const look = () => {
        const open = fence && gl.getSyncParameter(fence, gl.SYNC_STATUS) === gl.UNSIGNALED;
        if (open && !gl.isContextLost()) setTimeout(look, 4);
        else done();
      };
      setTimeout(look);
    });
  }

  /** Gives back what ends the use. */
  use(user: object, told: User = {}): () => void {
    clearTimeout(this.#ending);
    this.#users.set(user, told);
    return () => {
      this.#users.delete(user);
      this.#asked.delete(user);
      if (this.#users.size > 0) return;
      clearTimeout(this.#ending);
      this.#ending = setTimeout(() => this.#end(), KEPT_MS);
    };
  }

  /** Whoever tries again has a new one. */
  #giveUp(): void {
    if (context !== this) return;
    context = undefined;
    for (const { lost } of [...this.#users.values()]) lost?.(new Error(NO_GRAPHICS));
  }

  #end(): void {
    if (context !== this) return;
    context = undefined;
    this.#renderer.dispose();
    this.#renderer.forceContextLoss();
  }
}

let context: Context | undefined;

/** Fails where the page can get no 3D context. */
export function openContext(): Context {
  context ??= new Context();
  return context;
}
