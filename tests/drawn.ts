import type { Locator } from "playwright-core";

/** Where the middle of all is seen that a 3D view draws in yellow or orange, such as engraved letters. */
export const middleOfYellow = (view: Locator) =>
  view.evaluate((canvas: HTMLCanvasElement) => {
    const { width, height } = canvas;
    const pen = new OffscreenCanvas(width, height).getContext("2d");
    if (!pen) throw new Error("Nothing can be drawn on.");
    pen.drawImage(canvas, 0, 0);
    const { data } = pen.getImageData(0, 0, width, height);
    const sum = { x: 0, y: 0, count: 0 };
    for (let i = 0; i < data.length; i += 4) {
      const [red = 0, green = 0, blue = 0] = data.subarray(i, i + 3);
      if (red < green || green < blue + 40) continue;
      sum.x += (i / 4) % width;
      sum.y += Math.floor(i / 4 / width);
      sum.count++;
    }
    const { left, top } = canvas.getBoundingClientRect();
    const scale = canvas.clientWidth / width;
    return { x: left + (sum.x / sum.count) * scale, y: top + (sum.y / sum.count) * scale };
  });
