import { create } from "@bufbuild/protobuf";
import { type Printer, PrinterSchema, PrinterStatus, type SliceSummary } from "../../protocol";
import { drawn, readyDrawing } from "../drawings";
import { jpeg } from "../mesh/jpeg";
import { pointIn } from "../mesh/picture";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { MODELS } from "../slicer/catalog";
import { apart } from "../threads";
import { growth, type Scene, type Sight } from "./growth";

const WIDTH = 480;
const HEIGHT = 270;

type Color = readonly [red: number, green: number, blue: number];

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

/** Finer meshes, in bytes, take a while to draw. */
const FINE = 2_500_000;

const isFine = ({ blobs }: Quarn, mesh: string) => blobs.size(mesh) > FINE;

/** The last of what is drawn apart: each of it fills some hundred MB. */
const turns = once(() => ({ last: Promise.resolve() as Promise<unknown> }));

type Asked = Omit<Sight, "mesh"> & { meshSha256: string };

/** A print as it grows; calls are answered meanwhile, however fine its mesh. */
async function drawGrowth(quarn: Quarn, { meshSha256, ...asked }: Asked): Promise<Scene[]> {
  const mesh = quarn.blobs.has(meshSha256) ? quarn.blobs.path(meshSha256) : "";
  const sight = { ...asked, mesh };
  if (!isFine(quarn, meshSha256)) return growth(sight);
  const turn = turns(quarn);
  const scenes = turn.last.then(() => apart("growth", sight));
  turn.last = scenes.catch(() => {});
  return scenes;
}

/** What the camera of a printer sees, under a name that tells it from any other scene. */
function sceneAt(quarn: Quarn, { model, current, plateClear, status }: Printer) {
  const slice = quarn.jobs.get(current?.jobId ?? "")?.slice;
  const isBare = plateClear || status === PrinterStatus.PREPARING || !slice;
  const meshSha256 = isBare ? "" : slice.meshSha256;
  const percent = meshSha256 ? (current?.percent ?? 0) : 0;
  const color = meshSha256 && slice ? slice.color : "";
  const draw = async () => {
    const stages = [percent / 100];
    const size = { width: WIDTH, height: HEIGHT };
    const [scene] = await drawGrowth(quarn, { model, meshSha256, color, stages, ...size });
    return scene as Scene;
  };
  return { name: `scene ${model} ${meshSha256} ${color} ${percent}`, meshSha256, draw };
}

/** What a camera has seen last: between two percent of a print only the head moves. */
interface Seen {
  name: string;
  scene: Promise<Scene>;
  /** The one before, until the new one is drawn. */
  former?: Promise<Scene> | undefined;
  at: number;
}

const seenOf = once(() => new Map<string, Seen>());

/** Whoever watches asks again within this. */
const WATCHED_MS = 10_000;

function sceneOf(quarn: Quarn, printer: Printer): Promise<Scene> {
  const seen = seenOf(quarn);
  const known = seen.get(printer.id);
  const at = performance.now();
  const isWatched = known !== undefined && at - known.at < WATCHED_MS;
  if (known) known.at = at;
  // The next waits until this one is there, also where percents go by faster.
  if (known?.former && isWatched) return known.former;
  const { name, meshSha256, draw } = sceneAt(quarn, printer);
  if (known?.name === name) return known.scene;
  const ready = readyDrawing<Scene>(name);
  const scene = ready ? Promise.resolve(ready) : draw();
  const former = isWatched && isFine(quarn, meshSha256) ? known.scene : undefined;
  const next: Seen = { name, scene, former, at };
  seen.set(printer.id, next);
  scene.then(
    () => {
      next.former = undefined;
    },
    // It is tried again when the next picture is asked for.
    () => seen.delete(printer.id),
  );
  return former ?? scene;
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
  { model, meshSha256, color }: SliceSummary,
  {
    count,
    width,
    height,
    done = 1,
  }: { count: number; width: number; height: number; done?: number },
): Promise<Uint8Array[]> {
  const stages = Array.from({ length: count }, (_, at) => (done * (at + 1)) / count);
  const scenes = await drawGrowth(quarn, { model, meshSha256, color, stages, width, height });
  return scenes.map(({ pixels }) => pixels);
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
