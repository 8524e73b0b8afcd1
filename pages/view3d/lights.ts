import {
  Color,
  DirectionalLight,
  HemisphereLight,
  type PerspectiveCamera,
  type Scene,
  Vector3,
} from "three";
import { FILL, KEY, RIM, ROOM, SKY } from "./palette";

// Where they shine from, as the camera sees it: to the right, up, and towards the person.
const KEY_FROM = new Vector3(-0.7, 0.9, 0.7);
const FILL_FROM = new Vector3(0.9, -0.1, 0.5);
const RIM_FROM = new Vector3(0.2, 0.25, -1);

/** What a white room gives at full strength to faces towards its lamps; 30 % to those away. */
const BRIGHT = 5.6;
const DIM = new Color(0.3, 0.3, 0.3);

/**
 * A neutral room with lamps above and in front, in place of a picture of one: that would keep the
 * first view waiting, and parts are too dull to reflect it.
 */
function room(): HemisphereLight {
  const light = new HemisphereLight(0xffffff, DIM, ROOM * BRIGHT);
  light.position.set(0, -0.5, 0.87);
  return light;
}

/** The lights of a view. All but the room's go with the camera. */
export class Lights {
  readonly sky = new HemisphereLight(0xffffff, 0x9aa0a8, SKY);
  readonly key = new DirectionalLight(0xffffff, KEY);
  readonly fill = new DirectionalLight(0xffffff, FILL);
  readonly rim = new DirectionalLight(0xffffff, RIM);

  add(scene: Scene): void {
    scene.add(room(), this.sky, this.key, this.fill, this.rim);
  }

  /** `under`: the camera looks from below the plate. */
  follow({ quaternion }: PerspectiveCamera, under: boolean): void {
    this.key.position.copy(KEY_FROM).applyQuaternion(quaternion);
    this.fill.position.copy(FILL_FROM).applyQuaternion(quaternion);
    this.rim.position.copy(RIM_FROM).applyQuaternion(quaternion);
    this.sky.position.set(0, 0, under ? -1 : 1);
  }
}
