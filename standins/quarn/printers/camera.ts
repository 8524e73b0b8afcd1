import { create } from "@bufbuild/protobuf";
import { type Printer, PrinterSchema, PrinterStatus, type SliceSummary } from "../../../protocol";
import { drawn, readyDrawing } from "../drawings";
import { jpeg } from "../mesh/jpeg";
import { pointIn, type View, view } from "../mesh/picture";
import { raised, rounded } from "../mesh/shapes";
import { boundsOf, joined, moved, type Soup } from "../mesh/soup";
import { readStl } from "../mesh/stl";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { MODELS, modelNamed } from "../slicer/catalog";

const WIDTH = 480;
const HEIGHT = 270;

type Color = readonly [red: number, green: number, blue: number];

const PLATE = "#6b6048";
const WALL: Color = [34, 36, 40];
const RAIL: Color = [96, 101, 108];
const HEAD: Color = [22, 23, 25];
const BRASS: Color = [196, 158, 84];
const CLOCK: Color = [226, 232, 226];

/** The digits of the time in the corner: five rows of three dots, a number each. */
const GLYPHS: Record<string, string> = {
  0: "75557",
  1: "26227",
  2: "71747",
  3: "71717",
  4: "55711",
  5: "74717",
  6: "74757",
  7: "71122",
  8: "75757",
  9: "75717",
  ":": "02020",
};
const DOT = 2;

/** Millimetres above a print that its camera still sees. */
const HEAD_ROOM = 45;

interface Scene extends View {
  /** How high the print is, and where on the plate it lies. */
  top: number;
  from: number;
  to: number;
  middle: number;
}

/** The last scene of each camera: between two percent of a print only the head moves. */
const scenesOf = once(() => new Map<string, { name: string; scene: Promise<Scene> }>());

/** What is printed of a part when the nozzle is at this height. */
const upTo = (soup: Soup, height: number) =>
  soup.map((value, at) => (at % 3 === 2 ? Math.min(value, height) : value));

/** The plate of a printer model with a print on it, as far as `done` from 0 to 1. */
async function scene(
  model: string,
  print: Soup,
  color: string,
  done: number,
  w: number,
  h: number,
): Promise<Scene> {
  const { width, depth } = modelNamed(model) ?? { width: 256, depth: 256 };
  const plate = moved(raised(rounded(0, 0, width, depth, 8), 2), 0, 0, -2);
  const { min, max } = boundsOf(print.length ? print : plate);
  const top = print.length ? max[2] * done : 0;
  // The lens is near: it sees the plate, not its corners, and the head above the whole print.
  const near = moved(raised(rounded(0, 0, width * 0.64, depth * 0.64, 8), 2), 46, 46, 0);
  const seen = joined([near, moved(print, 0, 0, HEAD_ROOM)]);
  const parts = [
    { soup: plate, color: PLATE },
    { soup: upTo(print, top), color },
  ];
  const { pixels, place } = await view(parts, w, h, seen);
  const middle = (min[1] + max[1]) / 2;
  return { pixels: lit(pixels, w, h), place, top, from: min[0], to: max[0], middle };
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

async function meshOf(quarn: Quarn, sha256: string): Promise<Soup> {
  return quarn.blobs.has(sha256) ? readStl(await quarn.blobs.read(sha256)) : new Float32Array();
}

/** What the camera of a printer sees, under a name that tells it from any other scene. */
function sceneAt(quarn: Quarn, { model, current, plateClear, status }: Printer) {
  const slice = quarn.jobs.get(current?.jobId ?? "")?.slice;
  const isBare = plateClear || status === PrinterStatus.PREPARING || !slice;
  const mesh = isBare ? "" : slice.meshSha256;
  const percent = mesh ? (current?.percent ?? 0) : 0;
  const color = mesh && slice ? slice.color : "";
  const draw = async () => {
    const print = await meshOf(quarn, mesh);
    return scene(model, print, color, percent / 100, WIDTH, HEIGHT);
  };
  return { name: `scene ${model} ${mesh} ${color} ${percent}`, draw };
}

function sceneOf(quarn: Quarn, printer: Printer): Promise<Scene> {
  const { name, draw } = sceneAt(quarn, printer);
  const known = scenesOf(quarn).get(printer.id);
  if (known?.name === name) return known.scene;
  const ready = readyDrawing<Scene>(name);
  const scene = ready ? Promise.resolve(ready) : draw();
  scenesOf(quarn).set(printer.id, { name, scene });
  // It is tried again when the next picture is asked for.
  scene.catch(() => scenesOf(quarn).delete(printer.id));
  return scene;
}

/** Draws what cameras see first in a demonstration, and every bare plate. */
export async function drawScenes(quarn: Quarn): Promise<void> {
  const bare = MODELS.map(({ model }) => create(PrinterSchema, { model, plateClear: true }));
  for (const printer of [...quarn.printers.list(), ...bare]) {
    const { name, draw } = sceneAt(quarn, printer);
    await drawn(quarn, name, draw);
  }
}

/** Pictures of a print as it grows, from the first layer to `done`; also as a film. */
export async function growing(
  quarn: Quarn,
  slice: SliceSummary,
  {
    count,
    width,
    height,
    done = 1,
  }: { count: number; width: number; height: number; done?: number },
): Promise<Uint8Array[]> {
  const mesh = await meshOf(quarn, slice.meshSha256);
  const frames: Uint8Array[] = [];
  for (let at = 1; at <= count; at++) {
    const part = (done * at) / count;
    frames.push((await scene(slice.model, mesh, slice.color, part, width, height)).pixels);
  }
  return frames;
}

function fill(pixels: Uint8Array, [x, y, w, h]: readonly number[], color: Color): void {
  const [left = 0, top = 0, right = 0, bottom = 0] = [
    x,
    y,
    Number(x) + Number(w),
    Number(y) + Number(h),
  ];
  for (let row = Math.max(0, Math.round(top)); row < Math.min(HEIGHT, Math.round(bottom)); row++) {
    for (let at = Math.max(0, Math.round(left)); at < Math.min(WIDTH, Math.round(right)); at++)
      pixels.set(color, (row * WIDTH + at) * 4);
  }
}

function drawHead(pixels: Uint8Array, scene: Scene, now: number): void {
  const along = (Math.sin(now / 900) + 1) / 2;
  const across = scene.from + along * (scene.to - scene.from);
  const [x, y] = pointIn(scene, across, scene.middle, scene.top);
  fill(pixels, [0, y - 62, WIDTH, 7], RAIL);
  fill(pixels, [x - 22, y - 74, 44, 56], HEAD);
  fill(pixels, [x - 16, y - 66, 32, 3], RAIL);
  fill(pixels, [x - 6, y - 18, 12, 10], BRASS);
  fill(pixels, [x - 2, y - 8, 4, 8], BRASS);
}

function drawTime(pixels: Uint8Array, now: number): void {
  const text = new Date(now).toTimeString().slice(0, 8);
  [...text].forEach((letter, place) => {
    [...(GLYPHS[letter] ?? "")].forEach((row, y) => {
      for (const x of [0, 1, 2])
        if (Number(row) & (4 >> x))
          fill(pixels, [12 + (place * 4 + x) * DOT, 12 + y * DOT, DOT, DOT], CLOCK);
    });
  });
}

/** What the printer's camera sees now, as a JPEG; nothing while it has no picture. */
export async function cameraPicture(quarn: Quarn, id: string): Promise<Uint8Array | undefined> {
  const machine = quarn.machines.get(id);
  const printer = quarn.printers.get(id);
  if (!machine?.on || !machine.camera || !printer) return undefined;
  const scene = await sceneOf(quarn, printer);
  const pixels = scene.pixels.slice();
  const now = quarn.clock.now();
  if (machine.run && !machine.run.paused) drawHead(pixels, scene, now);
  drawTime(pixels, now);
  return jpeg(WIDTH, HEIGHT, pixels);
}
