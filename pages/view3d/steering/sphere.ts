import { MathUtils, type PerspectiveCamera, Vector3 } from "three";
import { UP } from "../../../geometry/turns";

/** A place around what the camera looks at, in the units and radians of the scene. */
export interface Place {
  /** The distance. */
  r: number;
  /** The angle from straight above. */
  phi: number;
  /** The angle around, from +x towards +y. */
  theta: number;
}

const away = new Vector3();

export function sphereOf(camera: PerspectiveCamera, target: Vector3): Place {
  const { x, y, z } = away.copy(camera.position).sub(target);
  const r = away.length();
  return {
    r,
    phi: Math.acos(MathUtils.clamp(z / (r || 1), -1, 1)),
    theta: Math.atan2(y, x),
  };
}

/** Puts the camera there, upright and looking at the target. */
export function place(camera: PerspectiveCamera, target: Vector3, { r, phi, theta }: Place): void {
  const around = Math.sin(phi);
  away.set(around * Math.cos(theta), around * Math.sin(theta), Math.cos(phi));
  camera.up.copy(UP);
  camera.position.copy(target).addScaledVector(away, r);
  camera.lookAt(target);
}
