import {
  type Box3,
  Color,
  type Intersection,
  type Mesh,
  MeshStandardMaterial,
  type Object3D,
  PerspectiveCamera,
  type Plane,
  type Ray,
  Scene,
  type Vector3,
} from "three";
import { UP } from "../../geometry/turns";
import { CameraFollow } from "./camera-follow";
import { openContext } from "./context";
import { followChoices } from "./follow-choices.svelte";
import { VIEW } from "./framing";
import { Lights } from "./lights";
import { Overlays } from "./overlays";
import { palette } from "./palette";
import { keepShown } from "./part-cache";
import { type PagePlace, Picking } from "./picking";
import { pivotMark } from "./pivot-mark";
import { type BedLook, Plate } from "./plate";
import { Navigation } from "./steering/navigation";
import { Orbit } from "./steering/orbit";
import { ViewCube } from "./steering/view-cube";
import { attachViewKeys } from "./steering/view-keys";
import type { ViewPreset } from "./view-presets";

const FOV = 35;
/** How opaque plates are while the camera looks from below them. */
const PLATE_THROUGH = 0.25;

/**
 * A 3D view that fills an element: camera, light, controls and plates. Its user puts objects into
 * `scene`, tells by the hooks what they are, and disposes them before the view.
 */
export class Viewer {
  readonly host: HTMLElement;
  readonly scene = new Scene();
  readonly camera = new PerspectiveCamera(FOV, 1, 1, 10_000);
  readonly canvas = document.createElement("canvas");
  /** Moves the camera. */
  readonly orbit: Orbit;
  /** What the person moves it by. */
  readonly controls: Navigation;

  /** The part meshes now in the scene. */
  parts: () => Mesh[] = () => [];
  /** What the camera is put to. */
  shows: () => Box3 | undefined = () => undefined;
  /** A double click beside the parts. */
  whole: () => void = () => this.frame();
  /** After every draw. */
  after: (() => void) | undefined;
  /** Told of each picture once it can be seen. */
  seen: (() => void) | undefined;
  /** Told why there will be no more pictures: another view may have them. */
  lost: ((why: Error) => void) | undefined;

  readonly #context = openContext();
  readonly #lights = new Lights();
  readonly #plateMaterial = new MeshStandardMaterial({ roughness: 0.92, metalness: 0 });
  readonly #plates = new Set<Plate>();
  readonly #pivot = pivotMark();
  readonly #picking: Picking;
  readonly #cube: ViewCube | undefined;
  readonly #overlays: Overlays;
  readonly #follow: CameraFollow;
  readonly #sized = new ResizeObserver(() => this.#resize());
  readonly #undo: (() => void)[];
  #dark = true;
  #planes: Plane[] = [];
  /** Grows whenever something else is shown. */
  #turn = 0;
  /** The next picture is of the plates alone. */
  #bare = false;
  /** The picture to be seen has parts. */
  #full = false;
  #pending = 0;

  /** Fails where the page can get no 3D context. */
  constructor(
    host: HTMLElement,
    { cube = true, label = "3D view, turned by the arrow keys" } = {},
  ) {
    this.host = host;
    const { camera, canvas, scene } = this;
    canvas.style.cssText = "display: block; width: 100%; height: 100%;";
    canvas.role = "img";
    canvas.ariaLabel = label;
    if (getComputedStyle(host).position === "static") host.style.position = "relative";
    host.append(canvas);

    camera.up.copy(UP);
    // As it will look at what is shown, so that the cube stands right before anything is.
    camera.position.copy(VIEW);
    camera.lookAt(0, 0, 0);
    this.#lights.add(scene);
    scene.add(this.#pivot);

    const orbit = new Orbit(camera, canvas, () => this.draw());
    const slabs = () => [...this.#plates].map(({ slab }) => slab);
    const picking = new Picking(orbit, () => [...this.parts(), ...slabs()]);
    orbit.pointAt = (x, y) => picking.pointAt(x, y);
    orbit.ahead = () => picking.ahead();
    this.orbit = orbit;
    this.controls = new Navigation(orbit);
    this.controls.turning = (pivot) => this.#markPivot(pivot);
    this.#picking = picking;
    if (cube) this.#cube = new ViewCube(host, camera, orbit);

    this.#overlays = new Overlays(host, () => this.#follow.covered());
    this.#follow = new CameraFollow({
      camera,
      orbit,
      shows: () => this.shows(),
      measure: () => this.#overlays.measure(),
      draw: () => this.draw(),
    });
    const listening = new AbortController();
    const { signal } = listening;
    canvas.addEventListener("dblclick", (event) => this.#dblclick(event), { signal });
    // One that rests where the view has just opened points at nothing in it yet.
    canvas.addEventListener("pointermove", () => this.#follow.point(), { signal });
    canvas.addEventListener("pointerleave", () => this.#follow.leave(), { signal });

    this.#undo = [
      this.#context.use(this, { redraw: () => this.draw(), lost: (why) => this.lost?.(why) }),
      keepShown((geometry) => this.parts().some((mesh) => mesh.geometry === geometry)),
      attachViewKeys(canvas, camera, orbit),
      followChoices(this),
      () => listening.abort(),
    ];
    this.#sized.observe(host);
  }

  setControls(preset: ViewPreset): void {
    this.controls.setPreset(preset);
  }

  setTheme(dark: boolean): void {
    this.#dark = dark;
    const { backdrop, plate } = palette(dark);
    this.#plateMaterial.color = new Color(plate);
    this.host.style.background = `linear-gradient(${backdrop.join()})`;
    for (const one of this.#plates) one.theme(dark);
    this.draw();
  }

  /** A build plate, for its user to put into the scene. */
  plate(width: number, depth: number, look?: BedLook): Plate {
    const plate = new Plate(
      width,
      depth,
      this.#plateMaterial,
      look,
      this.#dark,
      () => this.shown(),
      () => this.#plates.delete(plate),
    );
    this.#plates.add(plate);
    return plate;
  }

  /** What is shown has changed; `fresh` when it is something else, to which the camera goes. */
  shown(fresh = false): void {
    this.#follow.shown(fresh);
  }

  /**
   * Another bed or file is shown now. What is seen of the one before goes at once, and the plates come
   * before the parts, which may take long to draw.
   */
  renew(): void {
    this.#turn++;
    this.#bare = true;
    if (this.#full) this.canvas.getContext("bitmaprenderer")?.transferFromImageBitmap(null);
    this.#full = false;
    this.draw();
  }

  /** Puts the camera to all that is shown. */
  frame(): void {
    this.#follow.frame();
  }

  /** Moves the camera along with what is shown, so that the picture stays. */
  carry(by: Vector3): void {
    this.#follow.carry(by);
  }

  /** The line from the camera through the pointer; the next call gives the same object. */
  ray(event: PagePlace): Ray {
    return this.#picking.ray(event);
  }

  /** The nearest hit among these objects themselves. */
  pick(event: PagePlace, among: Object3D[]): Intersection | undefined {
    return this.#picking.pick(event, among);
  }

  #markPivot(point: Vector3 | undefined): void {
    this.#pivot.visible = point !== undefined;
    if (point) this.#pivot.position.copy(point);
    this.draw();
  }

  /** Cuts away all that lies beyond the planes. */
  clip(planes: Plane[]): void {
    this.#planes = planes;
    this.draw();
  }

  /** Draws once with the next frame, however often it is asked. */
  draw(): void {
    this.#pending ||= requestAnimationFrame(() => this.#render());
  }

  #render(): void {
    cancelAnimationFrame(this.#pending);
    this.#pending = 0;
    this.#cube?.turn();
    if (!this.#follow.framed) return;
    this.#seeUnder();
    const ratio = Math.min(devicePixelRatio, 2);
    const turn = this.#turn;
    this.#context.draw(this, {
      width: Math.round(this.#follow.width * ratio),
      height: Math.round(this.#follow.height * ratio),
      scene: this.scene,
      camera: this.camera,
      planes: this.#planes,
      without: () => (this.#bare ? this.parts() : []),
      take: (image) => (turn === this.#turn ? this.#show(image) : image.close()),
    });
    this.after?.();
  }

  #show(image: ImageBitmap): void {
    // A new size empties a canvas, so it comes with the picture.
    const { canvas } = this;
    if (canvas.width !== image.width) canvas.width = image.width;
    if (canvas.height !== image.height) canvas.height = image.height;
    canvas.getContext("bitmaprenderer")?.transferFromImageBitmap(image);
    const parts = this.parts().length > 0;
    const bare = this.#bare;
    this.#bare = false;
    this.#full = parts && !bare;
    if (parts && bare) this.draw();
    else this.seen?.();
  }

  #seeUnder(): void {
    const under = this.camera.position.z < 0;
    this.#lights.follow(this.camera, under);
    const material = this.#plateMaterial;
    if (material.transparent === under) return;
    material.transparent = under;
    material.opacity = under ? PLATE_THROUGH : 1;
    material.depthWrite = !under;
    material.needsUpdate = true;
  }

  #dblclick(event: MouseEvent): void {
    if (!this.pick(event, this.parts())) this.whole();
  }

  #resize(): void {
    const { clientWidth: width, clientHeight: height } = this.host;
    if (width === 0 || height === 0) return;
    this.#follow.resized(width, height);
    // At once, so that the old picture is not seen stretched.
    this.#render();
  }

  dispose(): void {
    cancelAnimationFrame(this.#pending);
    this.#sized.disconnect();
    this.#overlays.dispose();
    for (const undo of this.#undo) undo();
    this.#cube?.dispose();
    this.controls.dispose();
    this.#pivot.material.map?.dispose();
    this.#pivot.material.dispose();
    this.#plateMaterial.dispose();
    this.canvas.remove();
  }
}
