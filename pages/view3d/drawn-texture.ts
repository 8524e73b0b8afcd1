import { SRGBColorSpace, Texture } from "three";

/** A texture of what is drawn on a canvas. It keeps the drawing: a reset of the graphics hardware empties canvases. */
export function textureOf(canvas: HTMLCanvasElement): Texture {
  const { width, height } = canvas;
  const drawing = canvas.getContext("2d")?.getImageData(0, 0, width, height);
  const texture = new Texture(drawing ?? canvas);
  texture.colorSpace = SRGBColorSpace;
  texture.needsUpdate = true;
  return texture;
}
