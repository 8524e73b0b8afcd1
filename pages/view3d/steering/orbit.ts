import { MathUtils, type PerspectiveCamera, Quaternion, Vector3 } from "three";
import { UP } from "../../../geometry/turns";
import { type Place, place, sphereOf } from "./sphere";

/** A point of the page, in px. */
export interface PagePoint {
  x: number;
  y: number;
}

/** Looking straight down has no way up: so near to it the camera never comes, in radians. */
const EDGE = 0.0001;
/** A turn about a point other than the target stays this far from it. */
const BAND = 100 * EDGE;
const ZOOM = 0.95;
/** How many times `ZOOM` 100 px of a wheel bring the camera nearer. */
const ZOOM_SPEED = 1.4;
const TURN_MS = 220;

/** Moves a camera around, across and towards what it looks at. */
export class Orbit {
  readonly camera: PerspectiveCamera;
  readonly el: HTMLElement;
  readonly target = new Vector3();
  minDistance = 0;
  maxDistance = Number.POSITIVE_INFINITY;
  minPolarAngle = 0;
  maxPolarAngle = Math.PI;
  /** What of the scene lies under a point of the page. */
  pointAt: ((x: number, y: number) => Vector3 | undefined) | undefined;
  /** What of the scene lies in the middle of the view. */
  ahead: (() => Vector3 | undefined) | undefined;
  readonly #moved: () => void;
  #seen: { position: Vector3; target: Vector3 } | undefined;
  #gliding = 0;
  #goal: Omit<Place, "r"> | undefined;

  /** `moved` is told of every move of the camera or its target. */
  constructor(camera: PerspectiveCamera, el: HTMLElement, moved: () => void) {
    this.camera = camera;
    this.el = el;
    this.#moved = moved;
  }

  /** Turns as a drag of so many px does: one as long as the view is high goes once round. */
  turn(dx: number, dy: number, pivot?: Vector3): void {
    const radians = (2 * Math.PI) / (this.el.clientHeight || 1);
    if (pivot) {
      this.spin(-dx * radians, -dy * radians, pivot);
      return;
    }
    const { r, phi, theta } = sphereOf(this.camera, this.target);
    const to = { r, phi: this.#upright(phi - dy * radians), theta: theta - dx * radians };
    place(this.camera, this.target, to);
    this.update();
  }

  /** Turns camera and target together about a point, the camera staying upright. */
  spin(across: number, down: number, pivot: Vector3): void {
    const { camera, target } = this;
    camera.up.copy(UP);
    camera.lookAt(target);
    const { phi } = sphereOf(camera, target);
    // Beyond the vertical the camera would have to turn over.
    const free = down < 0 ? phi + down >= BAND : phi + down <= Math.PI - BAND;
    const right = new Vector3(1, 0, 0).applyQuaternion(camera.quaternion);
    const turn = new Quaternion()
      .setFromAxisAngle(UP, across)
      .multiply(new Quaternion().setFromAxisAngle(right, free ? down : 0));
    for (const point of [camera.position, target])
      point.sub(pivot).applyQuaternion(turn).add(pivot);
    this.update();
  }

  /** Moves the scene across the view, as if held at the target's distance. */
  pan(dx: number, dy: number): void {
    const { camera, target } = this;
    const height = camera.view?.enabled ? camera.view.fullHeight : this.el.clientHeight || 1;
    const high =
      2 * camera.position.distanceTo(target) * Math.tan(MathUtils.degToRad(camera.fov) / 2);
    const by = new Vector3(-dx, dy, 0).multiplyScalar(high / height);
    by.applyQuaternion(camera.quaternion);
    camera.position.add(by);
    target.add(by);
    this.update();
  }

  /** Zooms by a wheel's px towards a point of the page, or towards the middle. */
  zoom(delta: number, at?: PagePoint): void {
    const nearer = ZOOM ** ((ZOOM_SPEED * Math.abs(delta)) / 100);
    this.dolly(delta < 0 ? nearer : 1 / nearer, at);
  }

  /**
   * Takes the camera to `scale` times its distance from what lies under the point, which stays there.
   * Measured to anything else, the way would lead through it.
   */
  dolly(scale: number, at?: PagePoint): void {
    const { camera, target, minDistance, maxDistance } = this;
    const forward = target.clone().sub(camera.position).normalize();
    const way = this.#wayTo(at, forward);
    const now = way.dot(forward);
    // What is nearer than allowed already is no reason to go back.
    const next =
      scale < 1 ? Math.max(now * scale, minDistance) : Math.min(now * scale, maxDistance);
    if (scale < 1 ? next > now - 1e-9 : next < now + 1e-9) return;
    camera.position.addScaledVector(way, 1 - next / now);
    const away = MathUtils.clamp(next, minDistance, maxDistance);
    target.copy(camera.position).addScaledVector(forward, away);
    this.update();
  }

  /** From the camera to what it comes nearer to; over nothing, as far as to the view's middle. */
  #wayTo(at: PagePoint | undefined, forward: Vector3): Vector3 {
    const { position } = this.camera;
    const point = at && this.pointAt?.(at.x, at.y);
    if (point) return point.clone().sub(position);
    const far = position.distanceTo(this.ahead?.() ?? this.target);
    const ray = at ? this.ray(at) : forward.clone();
    return ray.multiplyScalar(far / ray.dot(forward));
  }

  /** From the camera through a point of the page. */
  ray({ x, y }: PagePoint): Vector3 {
    const { left, top, width, height } = this.el.getBoundingClientRect();
    this.camera.updateMatrixWorld();
    return new Vector3(
      ((x - left) / (width || 1)) * 2 - 1,
      1 - ((y - top) / (height || 1)) * 2,
      0.5,
    )
      .unproject(this.camera)
      .sub(this.camera.position)
      .normalize();
  }

  /** From where it looks, or will look once it has glided there. */
  get goal(): Omit<Place, "r"> {
    return this.#goal ?? sphereOf(this.camera, this.target);
  }

  /** Glides to where it looks at the same from another side. */
  turnTo({ phi, theta }: Omit<Place, "r">): void {
    this.stopGlide();
    this.#goal = { phi: this.#upright(phi), theta };
    const from = sphereOf(this.camera, this.target);
    const tilt = this.#goal.phi - from.phi;
    const way = theta - from.theta;
    const around = Math.atan2(Math.sin(way), Math.cos(way));
    const started = performance.now();
    const step = () => {
      const t = Math.min(1, (performance.now() - started) / TURN_MS);
      const done = t < 0.5 ? 2 * t * t : 1 - (2 - 2 * t) ** 2 / 2;
      const { r } = sphereOf(this.camera, this.target);
      place(this.camera, this.target, {
        r,
        phi: from.phi + tilt * done,
        theta: from.theta + around * done,
      });
      if (t < 1) this.#gliding = requestAnimationFrame(step);
      else this.stopGlide();
      this.update();
    };
    this.#gliding = requestAnimationFrame(step);
  }

  stopGlide(): void {
    cancelAnimationFrame(this.#gliding);
    this.#gliding = 0;
    this.#goal = undefined;
  }

  /** Keeps the camera within its distances and looking at the target; tells whether it moved. */
  update(): boolean {
    const { camera, target } = this;
    const away = camera.position.clone().sub(target);
    if (away.lengthSq() > 0) {
      away.clampLength(this.minDistance, this.maxDistance);
      camera.position.copy(target).add(away);
    }
    camera.lookAt(target);
    const still = (a: Vector3, b: Vector3) => a.distanceToSquared(b) <= 1e-12;
    const seen = this.#seen;
    if (seen && still(seen.position, camera.position) && still(seen.target, target)) return false;
    this.#seen = { position: camera.position.clone(), target: target.clone() };
    this.#moved();
    return true;
  }

  #upright(phi: number): number {
    const least = Math.max(EDGE, this.minPolarAngle);
    return MathUtils.clamp(phi, least, Math.min(Math.PI - EDGE, this.maxPolarAngle));
  }
}
