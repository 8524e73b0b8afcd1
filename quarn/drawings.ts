// The parts, plates and pictures that a demonstration begins with take minutes to draw and are the
// same each time. The build draws them once, into a folder that lies beside the program.
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { deserialize, serialize } from "node:v8";
import { adopt } from "./blobs";
import type { Quarn } from "./quarn";

interface Drawing {
  /** What came of it; its files stand in it by their hashes. */
  made: unknown;
  files: string[];
}

const place = join(dirname(process.argv[1] ?? ""), "drawn");
/** In the folder, beside the files. */
const LIST = "list";

let known: Map<string, Drawing> | undefined;
/** Where what is being drawn anew goes. */
let fresh: string | undefined;

function drawings(): Map<string, Drawing> {
  const list = join(place, LIST);
  known ??= existsSync(list) ? (deserialize(readFileSync(list)) as never) : new Map();
  return known as Map<string, Drawing>;
}

function hashesIn(made: unknown): string[] {
  const isText = (value: unknown) => typeof value !== "bigint" && !ArrayBuffer.isView(value);
  const text = JSON.stringify(made, (_, value) => (isText(value) ? value : 0));
  return [...new Set(text.match(/\b[0-9a-f]{64}\b/g))];
}

/** What `draw` makes, drawn only if the build has not drawn `name`; its files are kept here. */
export async function drawn<T>(quarn: Quarn, name: string, draw: () => Promise<T>): Promise<T> {
  const { blobs } = quarn;
  const drawing = drawings().get(name);
  if (drawing) {
    await Promise.all(drawing.files.map((hash) => blobs.adopt(hash, join(fresh ?? place, hash))));
    return drawing.made as T;
  }
  const made = await draw();
  if (fresh) {
    const files = hashesIn(made);
    for (const hash of files) await adopt(blobs.path(hash), join(fresh, hash));
    drawings().set(name, { made, files });
  }
  return made;
}

/** What came of a drawing that the build made. */
export const readyDrawing = <T>(name: string) => drawings().get(name)?.made as T | undefined;

/** Draws everything anew and keeps it for the programs started after this one. */
export async function drawAnew(everything: () => Promise<void>): Promise<void> {
  known = new Map();
  fresh = `${place}.${process.pid}`;
  mkdirSync(fresh, { recursive: true });
  await everything();
  writeFileSync(join(fresh, LIST), serialize(drawings()));
  rmSync(place, { recursive: true, force: true });
  renameSync(fresh, place);
}
