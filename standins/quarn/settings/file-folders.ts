import { readdirSync, readFileSync, realpathSync, writeFileSync } from "node:fs";
import { copyFile, mkdir, rename, rm, rmdir } from "node:fs/promises";
import { dirname, isAbsolute, join, relative, sep } from "node:path";
import { ARRIVING, arrivingIn, pathIn, SHA256, sha256On, sync } from "../blobs";

/** Folders that hold files by their hash, beside whatever else people keep in them. */

const GROUP = /^[0-9a-f]{2}$/;

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

const groupsIn = (folder: string) => namesIn(folder).filter((name) => GROUP.test(name));

/** The hashes of its files, a few hundredths at a time. */
export function* filesByGroup(folder: string): Generator<string[]> {
  for (const group of groupsIn(folder))
    yield namesIn(join(folder, group)).filter(
      (name) => name.startsWith(group) && SHA256.test(name),
    );
}

export const filesIn = (folder: string): string[] => [...filesByGroup(folder)].flat().sort();

function realPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}

export const samePlace = (one: string, other: string) => realPath(one) === realPath(other);

/** Whether a folder is `place` or lies somewhere in it. */
export function isWithin(folder: string, place: string): boolean {
  const way = relative(realPath(place), realPath(folder));
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Says beside files whose they are: which quarn's, and in what place that has them. */
const OWNER = "owner.json";

/** Left there by the program that used them last. */
export const markIn = (place: string) => join(place, "mark");

export function claim(place: string, id: string): void {
  writeFileSync(join(place, OWNER), JSON.stringify({ id, place }), { mode: 0o600, flush: true });
}

export function ownerOf(place: string): { id?: unknown; place?: unknown } {
  try {
    return Object(JSON.parse(readFileSync(join(place, OWNER), "utf8")));
  } catch {
    return {};
  }
}

/** Has a file stand in another folder as well, whole and on the disk. */
export async function copyChecked(from: string, to: string, hash: string): Promise<void> {
  const path = pathIn(to, hash);
  const part = arrivingIn(to);
  for (const folder of [dirname(path), dirname(part)])
    await mkdir(folder, { recursive: true, mode: 0o700 });
  try {
    await copyFile(pathIn(from, hash), part);
    await sync(part, "r+");
    if ((await sha256On(part)) !== hash) throw new Error("did not arrive whole");
    await rename(part, path);
    // Its new name as well, where the system lets a program see to that.
    await sync(dirname(path), "r").catch(() => {});
  } catch (error) {
    await rm(part, { force: true });
    throw error;
  }
}

/** Removes a folder whose files have left, unless something else is in it. */
export async function removeEmpty(folder: string): Promise<void> {
  for (const own of [ARRIVING, ...groupsIn(folder)]) await rmdir(join(folder, own)).catch(() => {});
  for (const own of [join(folder, OWNER), markIn(folder)])
    await rm(own, { force: true }).catch(() => {});
  await rmdir(folder).catch(() => {});
}
