import {
  existsSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { isAbsolute, join, relative, sep } from "node:path";
import { ARRIVING, pathIn, SHA256, sha256On } from "../blobs";
import type { Quarn } from "../quarn";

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

/** Whether a folder is `place` or lies somewhere in it. */
export function isWithin(folder: string, place: string): boolean {
  const way = relative(realPath(place), realPath(folder));
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/**
 * Says beside files whose they are: which quarn's, in what place that has them, and by which folder of
 * data, as a copy of that is the same quarn.
 */
const OWNER = "owner.json";

/** Left there by the program that used them last. */
export const markIn = (place: string) => join(place, "mark");

export function claim(place: string, { folder, identity: { id } }: Quarn): void {
  const number = numberOf(folder);
  const { by = number } = ownerOf(place);
  const owner = { id, place, by: by === number ? by : "several" };
  writeFileSync(join(place, OWNER), JSON.stringify(owner), { mode: 0o600, flush: true });
}

/** Copied, a folder has another one. */
export const numberOf = (folder: string) => String(statSync(folder, { bigint: true }).ino);

/** Whether another folder of data has files in a place too, and may still need them. */
export function isOfCopy(place: string, { folder }: Quarn): boolean {
  const { by = "" } = ownerOf(place);
  return by !== "" && by !== numberOf(folder);
}

export function ownerOf(place: string): { id?: unknown; place?: unknown; by?: unknown } {
  try {
    return Object(JSON.parse(readFileSync(join(place, OWNER), "utf8")));
  } catch {
    return {};
  }
}

/** A quarn's own place in a folder where another one may keep its files too. */
export function placeIn(folder: string, id: string): string {
  const place = join(folder, "quarn files");
  return !existsSync(place) || ownerOf(place).id === id ? place : join(place, id);
}

/** Removes what was on its way to a folder when the program last ended. */
export function clearArriving(folder: string): void {
  const arriving = join(folder, ARRIVING);
  try {
    for (const name of namesIn(arriving)) rmSync(join(arriving, name), { force: true });
  } catch (error) {
    // The files beside it can be had also from a drive that can only be read.
    console.error(`what was on its way stays in ${arriving}: ${error}`);
  }
}

/** Whether a folder has files that are not in another one, other than damaged ones. */
export async function holdsMore(folder: string, other: string): Promise<boolean> {
  for (const hash of filesIn(folder)) {
    if (existsSync(pathIn(other, hash))) continue;
    if ((await sha256On(pathIn(folder, hash)).catch(() => hash)) === hash) return true;
  }
  return false;
}

/**
 * Removes the files of a folder that stand in another one too, and the folder itself unless something
 * else is in it.
 */
export async function removeCopies(from: string, to: string, goesOn: () => boolean): Promise<void> {
  // It may be the same one by another name.
  if (ownerOf(from).place === to) return;
  for (const hash of filesIn(from)) {
    if (!goesOn()) return;
    if (existsSync(pathIn(to, hash))) await rm(pathIn(from, hash));
  }
  for (const own of [join(from, OWNER), markIn(from)]) rmSync(own, { force: true });
  for (const own of [ARRIVING, ...groupsIn(from), ""])
    try {
      rmdirSync(join(from, own));
    } catch {
      // Something is in it.
    }
}
