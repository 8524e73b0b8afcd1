// The parts, plates and pictures that a demonstration begins with take seconds to draw and are the
// same each time. The build draws them once, into a file that lies beside the program.
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { deserialize, serialize } from "node:v8";
import type { Quarn } from "./quarn";

interface Drawing {
  /** What came of it; files stand in it by their hashes. */
  made: unknown;
  files: Uint8Array[];
}

const place = join(dirname(process.argv[1] ?? ""), "drawings");

let known: Map<string, Drawing> | undefined;

function drawings(): Map<string, Drawing> {
  known ??= existsSync(place) ? (deserialize(readFileSync(place)) as never) : new Map();
  return known as Map<string, Drawing>;
}

function hashesIn(made: unknown): string[] {
  const isText = (value: unknown) => typeof value !== "bigint" && !ArrayBuffer.isView(value);
  const text = JSON.stringify(made, (_, value) => (isText(value) ? value : 0));
  return [...new Set(text.match(/\b[0-9a-f]{64}\b/g))];
}

/** What `draw` makes, drawn only if nobody has drawn `name` before; its files are kept here. */
export async function drawn<T>(quarn: Quarn, name: string, draw: () => Promise<T>): Promise<T> {
  const { blobs } = quarn;
  const drawing = drawings().get(name);
  if (drawing) {
    await Promise.all(drawing.files.map((file) => blobs.put(file)));
    return drawing.made as T;
  }
  const made = await draw();
  const files = await Promise.all(hashesIn(made).map((hash) => blobs.read(hash)));
  drawings().set(name, { made, files });
  return made;
}

/** What came of a drawing that the build made. */
export const readyDrawing = <T>(name: string) => drawings().get(name)?.made as T | undefined;

/** Draws everything anew and keeps it for the programs started after this one. */
export async function drawAnew(everything: () => Promise<void>): Promise<void> {
  known = new Map();
  await everything();
  const fresh = `${place}.${process.pid}`;
  writeFileSync(fresh, serialize(drawings()));
  renameSync(fresh, place);
}
