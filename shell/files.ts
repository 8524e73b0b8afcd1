import { existsSync, readFileSync } from "node:fs";
import { chmod, mkdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { objectIn } from "./json";

let last: Promise<unknown> = Promise.resolve();

/** Runs a change of files once every earlier one has ended, well or not. */
export function inTurn<T>(change: () => Promise<T>): Promise<T> {
  const turn = last.then(change);
  last = turn.catch(() => {});
  return turn;
}

/** Only its owner may read the file. */
export const PRIVATE = 0o600;

/**
 * Writes a file as a whole, in its turn: whoever reads it finds the old content or the new one,
 * never a part. Its folder is made if missing.
 */
export const replaceFile = (path: string, content: string | Uint8Array, mode?: number) =>
  inTurn(() => replaceNow(path, content, mode));

/** The same for a caller that already has its turn, or whose file nobody else writes. */
export const replaceNow = (path: string, content: string | Uint8Array, mode?: number) =>
  putInPlace(path, async (unfinished) => {
    // Else a computer that loses its power could keep the new name and not the content.
    await writeFile(unfinished, content, { mode, flush: true });
    // One left over from an earlier run may have had another mode.
    if (mode !== undefined) await chmod(unfinished, mode);
  });

/** Puts a file in its place once `write` has made the whole of it. */
export async function putInPlace(path: string, write: (unfinished: string) => Promise<unknown>) {
  const unfinished = `${path}.tmp`;
  await mkdir(dirname(path), { recursive: true });
  try {
    await write(unfinished);
    await rename(unfinished, path);
  } catch (error) {
    await rm(unfinished, { force: true }).catch(() => {});
    // Nobody else knows that name.
    const failure: Partial<NodeJS.ErrnoException> = Object(error);
    if (failure.path === unfinished) {
      failure.path = path;
      failure.message = failure.message?.replaceAll(unfinished, path);
    }
    throw error;
  }
}

/** Puts a fresh folder in a folder's place: who uses that finds the old one or the new one, as a whole. */
export async function replaceFolder(folder: string, fresh: string) {
  const old = `${folder}.old`;
  await rm(old, { recursive: true, force: true });
  const replaces = existsSync(folder);
  if (replaces) await rename(folder, old);
  try {
    await rename(fresh, folder);
  } catch (error) {
    if (replaces) await rename(old, folder);
    throw error;
  }
  await rm(old, { recursive: true, force: true });
}

/**
 * What a small file holds; empty when it cannot be read. It is read at once: the window waits for some
 * of them, and at a start each step of a read that goes on by itself would wait behind much else.
 */
export function textIn(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}

/** The object that a JSON file holds; nothing when the file is missing or broken. */
export const readJson = (path: string) => objectIn(textIn(path));
