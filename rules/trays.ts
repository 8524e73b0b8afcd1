import type { Tray } from "../protocol";
import { sameColor } from "./colors";

export const isOf = (tray: Tray, material: string): boolean =>
  tray.material !== "" && tray.material.toUpperCase() === material.toUpperCase();

/** Whether a tray holds a colour. Where both have a maker's code it decides: shades may be alike. */
export function trayHolds(tray: Tray, color: string, code: string): boolean {
  if (!color) return true;
  return code && tray.colorCode ? code === tray.colorCode : sameColor(tray.color, color);
}
