import {
  closeSync,
  copyFileSync,
  existsSync,
  fdatasync,
  fdatasyncSync,
  fsyncSync,
  ftruncateSync,
  linkSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeSync,
} from "node:fs";
import { basename, dirname } from "node:path";
import { promisify } from "node:util";
import { BUNDLE, bundle, encode, type Kept, readFrames } from "./frames";
import { SafeSize } from "./safe-size";

const sync = promisify(fdatasync);

const MB = 1024 * 1024;

/** As much of what no longer holds may always stay. */
const SPARE = 16 * MB;
/** More than this, appended since it was last written anew, would hold up the next start. */
const APPENDED = 4 * MB;
/** Skipped as a whole, and small enough to be put together in memory. */
const BUNDLED = MB / 2;

/** Writes all of it: a single write may take less. */
function write(file: number, bytes: Uint8Array): void {
  let at = 0;
  while (at < bytes.length) at += writeSync(file, bytes, at);
}

/** Has a folder remember a file's new name, where the system lets a program see to that. */
function syncFolder(folder: string): void {
  if (process.platform === "win32") return;
  const file = openSync(folder, "r");
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** A name beside a damaged file that nothing has yet. */
function nameBeside(path: string): string {
  const when = new Date().toISOString().slice(0, 19).replace("T", " ").replaceAll(":", "-");
  const name = `${path} damaged ${when}`;
  let free = name;
  for (let no = 2; existsSync(free); no++) free = `${name} ${no}`;
  return free;
}

/** Keeps a damaged file under another name, and gives that. */
function setAside(path: string): string {
  const aside = nameBeside(path);
  try {
    linkSync(path, aside);
  } catch {
    copyFileSync(path, aside);
  }
  return basename(aside);
}

/** What was found amiss with a journal: the name its damaged file was kept as, or that it is gone. */
export type Damage = { aside: string } | "gone";

/**
 * A file to which every change is appended as one checked frame, so that after a crash each change
 * is there whole or not at all. Now and then it is written anew with only what still holds.
 */
export class Journal {
  readonly #path: string;
  readonly #safeSize: SafeSize;
  #file: number;
  #size: number;
  /** How much of it was written when it was last written anew. */
  #base: number;
  /** The size at which it is worth writing anew. */
  #limit: number;
  /** How many changes were appended, and how many of them are safe from a power cut. */
  #appended = 0;
  #safe = 0;
  #syncing: Promise<void> | undefined;

  private constructor(path: string, safeSize: SafeSize, size: number, base: number) {
    this.#path = path;
    this.#safeSize = safeSize;
    this.#file = openSync(path, "a", 0o600);
    this.#size = size;
    this.#base = base;
    this.#limit = 2 * base + SPARE;
  }

  /** A damaged journal goes on with what could be read. */
  static open(path: string): {
    journal: Journal;
    changes: Kept[];
    damage: Damage | undefined;
  } {
    const bytes = existsSync(path) ? readFileSync(path) : Buffer.alloc(0);
    const { changes, isDamaged, size } = readFrames(bytes);
    const safeSize = new SafeSize(`${path}.size`);
    const isPutBack = bytes.length > 0 && safeSize.isOlderThan(path);
    const isShort = size < safeSize.read() && !isPutBack;
    const bundled = changes.map(({ table, bytes }) => (table === BUNDLE && bytes?.length) || 0);
    const base = bundled.reduce((sum, length) => sum + length, 0);
    const journal = new Journal(path, safeSize, bytes.length, base);
    if (isShort && bytes.length === 0) return { journal, changes, damage: "gone" };
    if (isDamaged || isShort) return { journal, changes, damage: { aside: journal.setAside() } };
    if (size < bytes.length) journal.#cut(size);
    return { journal, changes, damage: undefined };
  }

  /** Keeps the file as it is under the name that is given back; the next change writes it anew. */
  setAside(): string {
    this.#limit = 0;
    return setAside(this.#path);
  }

  #cut(size: number): void {
    ftruncateSync(this.#file, size);
    this.#size = size;
  }

  append(changes: Kept[]): void {
    const frame = encode(changes);
    try {
      write(this.#file, frame);
    } catch (error) {
      // Later frames must not follow a torn one.
      this.#cut(this.#size);
      throw error;
    }
    this.#size += frame.length;
    this.#appended++;
  }

  /** Whether all that was appended is on the disk. */
  get isSafe(): boolean {
    return this.#safe >= this.#appended;
  }

  /** Settles once all that was appended is on the disk. Those who ask at the same time share a write. */
  async synced(): Promise<void> {
    const asked = this.#appended;
    while (this.#safe < asked) {
      this.#syncing ??= this.#sync().finally(() => {
        this.#syncing = undefined;
      });
      await this.#syncing;
    }
  }

  async #sync(): Promise<void> {
    const appended = this.#appended;
    const size = this.#size;
    try {
      await sync(this.#file);
      // Written anew meanwhile, it has another size.
      if (this.#safe < appended) this.#noteSize(size);
    } catch (error) {
      // Written anew meanwhile, all of it is on the disk, and the file that was asked about closed.
      if (this.#safe < appended) throw error;
    }
    this.#safe = Math.max(this.#safe, appended);
  }

  #noteSize(size: number): void {
    try {
      this.#safeSize.note(size);
    } catch {
      // What was noted before holds too.
    }
  }

  /** Whether most of the file tells of what no longer holds. */
  get isStale(): boolean {
    return this.#size > this.#limit;
  }

  /** Whether the next start would read much of what no longer holds. */
  get isLong(): boolean {
    return this.#size - this.#base > APPENDED;
  }

  /** `everything` comes table by table. */
  rewrite(everything: Iterable<Kept>): void {
    const fresh = `${this.#path}.new`;
    let size = 0;
    try {
      size = this.#writeAll(fresh, everything);
      this.#safeSize.forget();
    } catch (error) {
      // The file in use goes on, and gets the room.
      rmSync(fresh, { force: true });
      this.#limit = 2 * this.#size;
      throw error;
    }
    // Some systems rename nothing onto a file that is open.
    closeSync(this.#file);
    try {
      renameSync(fresh, this.#path);
      syncFolder(dirname(this.#path));
      this.#size = size;
      this.#base = size;
      this.#safe = this.#appended;
    } finally {
      this.#file = openSync(this.#path, "a", 0o600);
    }
    this.#noteSize(size);
    this.#limit = 2 * size + SPARE;
  }

  #writeAll(path: string, everything: Iterable<Kept>): number {
    const file = openSync(path, "w", 0o600);
    let size = 0;
    const put = (bytes: Buffer) => {
      write(file, bytes);
      size += bytes.length;
    };
    let table = "";
    let frames: Buffer[] = [];
    let length = 0;
    const flush = () => {
      if (frames.length) put(bundle(table, frames));
      frames = [];
      length = 0;
    };
    try {
      for (const kept of everything) {
        if (kept.table !== table || length > BUNDLED) flush();
        table = kept.table;
        // Each in a frame of its own, so that damage takes no others along.
        const frame = encode([kept]);
        if (table === BUNDLE) {
          put(frame);
          continue;
        }
        frames.push(frame);
        length += frame.length;
      }
      flush();
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    return size;
  }

  close(): void {
    try {
      fdatasyncSync(this.#file);
      this.#noteSize(this.#size);
    } catch {
      // The disk may be gone, which is no reason to go on.
    }
    this.#safeSize.close();
    closeSync(this.#file);
    // Another file may get this number next.
    this.#file = -1;
    // Whoever still waits cannot be told more.
    this.#safe = this.#appended;
  }
}
