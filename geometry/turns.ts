import { MathUtils, Quaternion, Vector3 } from "three";

export const UP = new Vector3(0, 0, 1);
const DOWN = new Vector3(0, 0, -1);

/** Places and angles are told to a thousandth. */
export const round = (value: number): number => Math.round(value * 1000) / 1000;

/** The same angle above -180 and at most 180 degrees. */
export function normalYaw(degrees: number): number {
  const yaw = round(degrees % 360);
  if (yaw > 180) return yaw - 360;
  return yaw <= -180 ? yaw + 360 : yaw;
}

/** A part's whole turn: its own, then that about the vertical. */
export function turnOf(rotation: Quaternion, yaw: number): Quaternion {
  return new Quaternion().setFromAxisAngle(UP, MathUtils.degToRad(yaw)).multiply(rotation);
}

/** The part turned on, by the shortest way, until what looks along `normal` of its mesh looks down. */
export function laidOn(turn: Quaternion, normal: Vector3): Quaternion {
  const now = normal.clone().applyQuaternion(turn).normalize();
  return new Quaternion().setFromUnitVectors(now, DOWN).multiply(turn).normalize();
}
