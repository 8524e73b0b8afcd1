import type { Rectangle } from "../../pages/editor/engine/records";
import { Bitmap } from "./bitmap";
import { nearest } from "./fill";
import type { Plate } from "./plate";
import { CELL } from "./stance";

/** In mm, with the room for its brim. */
const WIDTH = 43;
const DEPTH = 45;

const cells = new Bitmap(WIDTH / CELL, DEPTH / CELL);
for (let y = 0; y < cells.height; y++) cells.fill(y, 0, cells.width);

/** The room of a plate's prime tower: as near its back right corner as there is any. */
export function towerOn(plate: Plate): Rectangle | undefined {
  const { width, height } = plate.ground.taken;
  const corner = nearest(plate, cells, width - cells.width, height - cells.height);
  if (!corner) return undefined;
  const [x0, y0] = [plate.edge + corner.x * CELL, plate.edge + corner.y * CELL];
  return { x0, y0, x1: x0 + WIDTH, y1: y0 + DEPTH };
}
