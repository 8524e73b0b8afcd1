import { readFile } from "node:fs/promises";
import { cornersByColor } from "../../geometry/stl";
import { type View, view } from "../mesh/picture";
import { raised, rounded } from "../mesh/shapes";
import { boundsOf, joined, moved, type Soup } from "../mesh/soup";
import { modelNamed } from "../slicer/catalog";

const PLATE = "#6b6048";
const WALL = [34, 36, 40] as const;

/** Millimetres above a print that its camera still sees. */
const HEAD_ROOM = 45;

/** What there is to see of a print. */
export interface Sight {
  /** The printer's. */
  model: string;
  /** The file of the sliced plate; empty while nothing is on it. */
  mesh: string;
  color: string;
  /** How far the print is in each picture, from 0 to 1. */
  stages: readonly number[];
  width: number;
  height: number;
}

export interface Scene extends View {
  /** How high the print is, and where on the plate it lies. */
  top: number;
  from: number;
  to: number;
  middle: number;
}

/** What is printed of a part when the nozzle is at this height. */
function upTo(soup: Soup, height: number): Soup {
  const printed = soup.slice();
  for (let at = 2; at < soup.length; at += 3)
    if ((soup[at] as number) > height) printed[at] = height;
  return printed;
}

/** The plate of a printer with a print on it as it grows. */
export async function growth({
  model,
  mesh,
  color,
  stages,
  width: w,
  height: h,
}: Sight): Promise<Scene[]> {
  const parts = mesh ? [...cornersByColor(await readFile(mesh))] : [];
  const print = joined(parts.map(([, soup]) => soup));
  const { width, depth } = modelNamed(model) ?? { width: 256, depth: 256 };
  const plate = moved(raised(rounded(0, 0, width, depth, 8), 2), 0, 0, -2);
  const { min, max } = boundsOf(print.length ? print : plate);
  const [from, to, middle] = [min[0], max[0], (min[1] + max[1]) / 2];
  // The lens is near: it sees the plate, not its corners, and the head above the whole print.
  const near = moved(raised(rounded(0, 0, width * 0.64, depth * 0.64, 8), 2), 46, 46, 0);
  const seen = joined([near, moved(print, 0, 0, HEAD_ROOM)]);
  const scenes: Scene[] = [];
  for (const done of stages) {
    const top = print.length ? max[2] * done : 0;
    const printed = parts.map(([own, soup]) => ({ soup: upTo(soup, top), color: own || color }));
    const { pixels, place } = await view([{ soup: plate, color: PLATE }, ...printed], w, h, seen);
    scenes.push({ pixels: lit(pixels, w, h), place, top, from, to, middle });
  }
  return scenes;
}

/** In front of the printer's back wall, brighter in the middle. */
function lit(pixels: Uint8Array, width: number, height: number): Uint8Array {
  const room = new Uint8Array(pixels.length);
  for (let at = 0; at < room.length; at += 4) {
    const part = (pixels[at + 3] ?? 0) / 255;
    const [x, y] = [((at / 4) % width) / width - 0.5, at / 4 / width / height - 0.4];
    const light = 1.12 - 1.1 * (x * x + y * y);
    for (const i of [0, 1, 2] as const) {
      const color = (pixels[at + i] ?? 0) * part + WALL[i] * (1 - part);
      room[at + i] = Math.min(255, light * color);
    }
    room[at + 3] = 255;
  }
  return room;
}
