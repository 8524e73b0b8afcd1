import { Sprite, SpriteMaterial } from "three";
import { textureOf } from "./drawn-texture";

/** The same on the screen from any distance: 1.4 % of the picture's height. */
const SIZE = 0.009;
const PX = 64;

/** The dot at the point about which a view turns. */
export function pivotMark(): Sprite {
  const canvas = document.createElement("canvas");
  canvas.width = PX;
  canvas.height = PX;
  const pen = canvas.getContext("2d");
  if (pen) {
    pen.arc(PX / 2, PX / 2, 26, 0, 2 * Math.PI);
    pen.fillStyle = "#0a84ff";
    pen.fill();
    pen.lineWidth = 8;
    pen.strokeStyle = "#ffffff";
    pen.stroke();
  }
  const map = textureOf(canvas);
  const mark = new Sprite(
    new SpriteMaterial({ map, depthTest: false, depthWrite: false, sizeAttenuation: false }),
  );
  mark.scale.setScalar(SIZE);
  mark.renderOrder = 10;
  mark.visible = false;
  return mark;
}
