import { createHash, randomBytes } from "node:crypto";
import {
  accessSync,
  constants,
  createReadStream,
  createWriteStream,
  existsSync,
  mkdirSync,
  renameSync,
  statfsSync,
  statSync,
} from "node:fs";
import { copyFile, link, open, readFile, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { setImmediate } from "node:timers/promises";
import { refusal, unkept } from "./refusals";

export const SHA256 = /^[0-9a-f]{64}$/;

export function sha256(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

const LOST = "A file of it is damaged or gone: bring the part in again";

const MIB = 2 ** 20;

/** The same of a large file, with others' calls answered in between. */
async function sha256Unhurried(bytes: Uint8Array): Promise<string> {
  const hash = createHash("sha256");
  for (let at = 0; at < bytes.length; at += MIB) {
    if (at > 0) await setImmediate();
    hash.update(bytes.subarray(at, at + MIB));
  }
  return hash.digest("hex");
}

/** The hash of what a disk gives of a file; none when it cannot read it. */
export async function sha256On(path: string): Promise<string> {
  const hash = createHash("sha256");
  try {
    for await (const chunk of createReadStream(path, { highWaterMark: MIB })) hash.update(chunk);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EIO") throw error;
    return "";
  }
  return hash.digest("hex");
}

/** Beside the files of a folder: those that are not whole yet, and those that are not any more. */
export const ARRIVING = "arriving";
const DAMAGED = "damaged";

/** A place of its own there. */
const arrivingIn = (folder: string) => join(folder, ARRIVING, randomBytes(8).toString("hex"));

export const pathIn = (folder: string, hash: string) => join(folder, hash.slice(0, 2), hash);

/** Comes back once a file, or which files a folder holds, is where a power cut does not reach it. */
async function sync(path: string, access: "r" | "r+"): Promise<void> {
  const opened = await open(path, access);
  await opened.sync().finally(() => opened.close());
}

/** Has a file that nobody changes any more stand in another place as well. */
export async function adopt(file: string, as: string): Promise<void> {
  if (existsSync(as)) return;
  // Another drive takes no links.
  await link(file, as).catch(async () => {
    await copyFile(file, as);
    await sync(as, "r+");
  });
}

/** The name of the drive that a folder is on; empty when it is this computer's own. */
export function driveOf(folder: string): string {
  return /^(?:\/Volumes|\/(?:run\/)?media\/[^/]+|\/mnt)\/([^/]+)/.exec(folder)?.[1] ?? "";
}

/** The disk of a folder, or of the one that it is to be made in. */
export function diskOf(folder: string): { device: number; size: number; free: number } {
  if (!existsSync(folder)) return diskOf(dirname(folder));
  const { bsize, blocks, bavail } = statfsSync(folder);
  return { device: statSync(folder).dev, size: bsize * blocks, free: bsize * bavail };
}

/**
 * Tells whether it was not there yet. Made with its parents, a folder on a drive that can only be read
 * would be said not to be there.
 */
export function makeFolder(path: string): boolean {
  try {
    mkdirSync(path, { mode: 0o700 });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

/** The folder that a person chose for the files, or none; and the others that may still hold some. */
export interface Folders {
  folder: string;
  others: string[];
}

/** Whoever looks after the files hears of them. */
interface Keeper {
  /** Somebody asks for a file, and may be about to name it. */
  asked(hash: string): void;
  /** A file came, or was found to be whole. */
  came(hash: string): void;
  /** A file is damaged, and now lies aside at this path; or it is gone, and lies nowhere. */
  lost(hash: string, path?: string): void;
}

/**
 * Files by the SHA-256 of their bytes, each whole or not there. What a disk damages later is found out
 * when something is made from it, or when the same comes again.
 */
export class Blobs {
  keeper: Keeper | undefined;
  /** Where they are unless a person chooses another folder. */
  readonly own: string;
  /** Where new files stay until the drive is back. */
  readonly waiting: string;
  readonly #chosen: { readonly value: Folders };

  constructor(own: string, chosen: { readonly value: Folders }) {
    this.own = own;
    this.waiting = `${own} waiting`;
    this.#chosen = chosen;
  }

  /** Where they are kept. */
  get folder(): string {
    return this.#chosen.value.folder || this.own;
  }

  /** Where they were before, until nothing is left there. */
  get others(): string[] {
    return this.#chosen.value.others;
  }

  /** All folders that files are had from. */
  get places(): string[] {
    const { folder, others } = this.#chosen.value;
    return [...new Set([folder || this.own, ...others, this.waiting])];
  }

  /** The drive of a folder that is not connected; empty when it is. */
  driveAway(place: string): string {
    if (place === this.own || place === this.waiting || existsSync(place)) return "";
    // Of a drive that is connected in another way, what was chosen on it is known.
    return driveOf(place) || (/([^/\\]+)[/\\]+quarn files/.exec(place)?.[1] ?? "The drive");
  }

  /** The first drive with files that is not connected. */
  get away(): string {
    return this.places.map((place) => this.driveAway(place)).find(Boolean) ?? "";
  }

  /** Where new files go. */
  get arrivals(): string {
    return this.driveAway(this.folder) ? this.waiting : this.folder;
  }

  /** So many bytes more can be written there; none where nothing can. */
  get room(): number {
    try {
      accessSync(this.arrivals, constants.W_OK);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") return 0;
    }
    return diskOf(this.arrivals).free;
  }

  path(hash: string): string {
    this.keeper?.asked(hash);
    const there = this.places.map((place) => pathIn(place, hash)).find(existsSync);
    return there ?? pathIn(this.arrivals, hash);
  }

  /** The drive without which a file cannot be had; none when it can. */
  missing(hash: string): string {
    const { away } = this;
    return away && !this.places.some((place) => existsSync(pathIn(place, hash))) ? away : "";
  }

  has(hash: string): boolean {
    return SHA256.test(hash) && existsSync(this.path(hash));
  }

  size(hash: string): number {
    return this.has(hash) ? statSync(this.path(hash)).size : 0;
  }

  async read(hash: string): Promise<Buffer> {
    try {
      return await readFile(this.path(hash));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
      // It has just moved.
      if (this.has(hash)) return this.read(hash);
      const drive = this.missing(hash);
      if (!drive && SHA256.test(hash)) this.keeper?.lost(hash);
      throw refusal(drive ? `${drive} is not connected` : LOST);
    }
  }

  /** The same for whatever is made from it: what is not as it came is set aside. */
  async readWhole(hash: string): Promise<Buffer> {
    const bytes = await this.read(hash).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== "EIO") throw error;
    });
    if (bytes && (await sha256Unhurried(bytes)) === hash) return bytes;
    // Another folder may have it too.
    if (await this.isWhole(hash).catch(() => false)) return this.readWhole(hash);
    throw refusal(LOST);
  }

  /** Whether a file is there as it came. One that is damaged is set aside. */
  async isWhole(hash: string): Promise<boolean> {
    while (this.has(hash)) {
      const path = this.path(hash);
      const isDamaged = await this.setAsideDamaged(path, hash).catch((error) => {
        throw unkept(error);
      });
      // It may also just have moved.
      if (isDamaged || !existsSync(path)) continue;
      this.keeper?.came(hash);
      return true;
    }
    return false;
  }

  /** Whether a file was damaged; then it is out of the way. */
  async setAsideDamaged(path: string, hash: string): Promise<boolean> {
    const aside = join(dirname(dirname(path)), DAMAGED, hash);
    try {
      if ((await sha256On(path)) === hash) return false;
      makeFolder(dirname(aside));
      await rename(path, aside);
      // A disk may also err as it reads, and a whole one may have come in its place meanwhile.
      if ((await sha256On(aside)) === hash) {
        await rename(aside, path);
        return false;
      }
    } catch (error) {
      // It has just moved, or was set aside by others.
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return false;
      throw error;
    }
    this.keeper?.lost(hash, aside);
    return true;
  }

  /** Takes a file that nobody needs any more from wherever it lies. */
  remove(hash: string): void {
    for (const place of this.places) {
      const path = pathIn(place, hash);
      if (!existsSync(path)) continue;
      // Out of the way at once; to clear away a large file takes a disk its time.
      const part = arrivingIn(place);
      makeFolder(dirname(part));
      renameSync(path, part);
      rm(part, { force: true }).catch(() => {});
    }
  }

  stream(hash: string): Readable {
    return createReadStream(this.path(hash));
  }

  /** Keeps the bytes and gives their hash. */
  async put(bytes: Uint8Array): Promise<string> {
    const hash = await sha256Unhurried(bytes);
    if (!(await this.isWhole(hash)))
      await this.#place(hash, (path) => writeFile(path, bytes, { mode: 0o600, flush: true }));
    return hash;
  }

  /** Keeps a file that lies elsewhere. */
  async adopt(hash: string, file: string): Promise<void> {
    if (!(await this.isWhole(hash))) await this.#place(hash, (path) => adopt(file, path));
  }

  /** Keeps what is sent under `hash`; false when that is not the hash of what came. */
  async receive(hash: string, from: Readable): Promise<boolean> {
    const seen = createHash("sha256");
    let right = false;
    await this.#place(hash, async (path) => {
      const look = async function* (chunks: AsyncIterable<Buffer>) {
        for await (const chunk of chunks) {
          seen.update(chunk);
          yield chunk;
        }
      };
      await pipeline(from, look, createWriteStream(path, { mode: 0o600, flush: true }));
      right = seen.digest("hex") === hash;
      return right;
    });
    return right;
  }

  /** Has a file stand in another folder too, whole; false when it is nowhere whole. */
  async copyTo(folder: string, hash: string): Promise<boolean> {
    const isThere = async () => (await sha256On(pathIn(folder, hash)).catch(() => "")) === hash;
    if (await isThere()) return true;
    if (!(await this.isWhole(hash).catch(() => false))) return false;
    await this.#place(hash, (path) => adopt(this.path(hash), path), folder);
    if (await isThere()) return true;
    throw refusal(`What is written in ${folder} does not stay as it is`);
  }

  /** Writes in another place first, so that no half file is ever read. */
  async #place(hash: string, fill: (path: string) => Promise<unknown>, to = ""): Promise<void> {
    const folder = to || this.arrivals;
    const part = arrivingIn(folder);
    const path = pathIn(folder, hash);
    try {
      // Any other is on a drive: made anew while that is unplugged, it would be taken for it.
      if (folder === this.own || folder === this.waiting) makeFolder(folder);
      makeFolder(dirname(part));
      if ((await fill(part)) === false) return;
      // The files may have moved to another folder meanwhile, but cannot between here and its name.
      if (!to && this.arrivals !== folder)
        return await this.#place(hash, (path) => adopt(part, path));
      const isNew = makeFolder(dirname(path));
      renameSync(part, path);
      // Records that name it may be on the disk at once. Not every system lets a program see to that.
      for (const changed of isNew ? [dirname(path), folder] : [dirname(path)])
        await sync(changed, "r").catch(() => {});
      this.keeper?.came(hash);
    } catch (error) {
      throw unkept(error);
    } finally {
      await rm(part, { force: true });
    }
  }
}
