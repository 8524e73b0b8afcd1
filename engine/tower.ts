import { nearest } from "./nearest";
import type { Plate } from "./plate";
import type { Rectangle } from "./records";
import { CELL } from "./stance";

/** In mm, with the room for its brim. */
const WIDTH = 43;
const DEPTH = 45;

/** What it takes of a plate, in cells, with some room around it. */
export const TOWER = ((WIDTH + 6) * (DEPTH + 6)) / CELL ** 2;

const tower = { x: 0, y: 0, width: WIDTH / CELL, height: DEPTH / CELL };

/** The room of a plate's prime tower: as near its back right corner as there is any. */
export function towerOn({ ground, edge }: Plate): Rectangle | undefined {
  const { width, height } = ground.taken;
  const corner = nearest(
    ground,
    { slabs: [tower], width: tower.width, height: tower.height },
    width - tower.width,
    height - tower.height,
  );
  if (!corner) return undefined;
  const [x0, y0] = [edge + corner.x * CELL, edge + corner.y * CELL];
  return { x0, y0, x1: x0 + WIDTH, y1: y0 + DEPTH };
}
