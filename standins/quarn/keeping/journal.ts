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
  renameSync,
  rmSync,
  writeSync,
} from "node:fs";
import { basename, dirname } from "node:path";
import { promisify } from "node:util";
import { Code } from "@connectrpc/connect";
import { refusal } from "../refusals";
import {
  BUNDLE,
  bundle,
  encode,
  type Found,
  type Kept,
  readFrames,
  startIn,
  tellPlaces,
} from "./frames";
import { piecesIn, readAt } from "./pieces";
import { SafeSize } from "./safe-size";

const sync = promisify(fdatasync);

const MB = 1024 * 1024;

/** As much of what no longer holds may always stay. */
const SPARE = 16 * MB;
/** More than this, appended since it was last written anew, would hold up the next start. */
const APPENDED = 4 * MB;
/** As would, at this end, to write anew so many times as much. */
const WORTH_IT = 16;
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

/** Where bytes lie in the journal, from which they are read each time. */
export class Place {
  readonly #journal: Journal;
  readonly #length: number;
  #at = 0;
  #edition = 0;

  constructor(journal: Journal, at: number, length: number) {
    this.#journal = journal;
    this.#length = length;
    this.at = at;
  }

  get at(): number {
    // Others lie there now.
    if (this.#edition !== this.#journal.edition) throw new Error("the records were written anew");
    return this.#at;
  }
  set at(at: number) {
    this.#at = at;
    this.#edition = this.#journal.edition;
  }

  /** With so many of those before them. */
  read(before = 0): Buffer {
    return this.#journal.read(this.at - before, before + this.#length);
  }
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
  /** None once it is closed. */
  #opened: number | undefined;
  #size: number;
  /** How much of it was written when it was last written anew. */
  #base: number;
  /** The size at which it is worth writing anew. */
  #limit: number;
  /** How many changes were appended, and how many of them are safe from a power cut. */
  #appended = 0;
  #safe = 0;
  #syncing: Promise<void> | undefined;
  /** How many times it was written anew. */
  edition = 0;

  private constructor(path: string, safeSize: SafeSize) {
    this.#path = path;
    this.#safeSize = safeSize;
    this.#opened = openSync(path, "a+", 0o600);
    this.#size = 0;
    this.#base = 0;
    this.#limit = SPARE;
  }

  /** A damaged journal goes on with what could be read. */
  static open(path: string): {
    journal: Journal;
    found: Found[];
    damage: Damage | undefined;
  } {
    const safeSize = new SafeSize(`${path}.size`);
    const journal = new Journal(path, safeSize);
    const pieces = piecesIn(journal.#file);
    const { changes: found, isDamaged, size } = readFrames(pieces);
    const isPutBack = pieces.size > 0 && safeSize.isOlderThan(path);
    const isShort = size < safeSize.read() && !isPutBack;
    const bundled = found.filter(({ table }) => table === BUNDLE);
    journal.#size = pieces.size;
    journal.#base = bundled.reduce((sum, { length }) => sum + length, 0);
    journal.#limit = 2 * journal.#base + SPARE;
    if (isShort && pieces.size === 0) return { journal, found, damage: "gone" };
    if (isDamaged || isShort) return { journal, found, damage: { aside: journal.setAside() } };
    if (size < pieces.size) journal.#cut(size);
    return { journal, found, damage: undefined };
  }

  /** Who still asks for something hears the same as when the program does not answer any more. */
  get #file(): number {
    if (this.#opened === undefined) throw refusal("quarn is ending", Code.Unavailable);
    return this.#opened;
  }

  read(at: number, length: number): Buffer {
    return readAt(this.#file, at, length);
  }

  place(at: number, length: number): Place {
    return new Place(this, at, length);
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

  append(changes: readonly Kept[]): void {
    const frame = encode(changes);
    try {
      write(this.#file, frame);
    } catch (error) {
      // Later frames must not follow a torn one.
      this.#cut(this.#size);
      throw error;
    }
    tellPlaces(changes, this.#size);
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
    return this.#size - this.#base > Math.max(APPENDED, this.#base / WORTH_IT);
  }

  /** `everything` comes table by table. */
  rewrite(everything: Iterable<Kept>): void {
    const fresh = `${this.#path}.new`;
    const places: [Kept, at: number][] = [];
    let size = 0;
    try {
      size = this.#writeAll(fresh, everything, places);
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
      this.edition++;
      for (const [kept, at] of places) kept.placed?.(at);
    } finally {
      this.#opened = openSync(this.#path, "a+", 0o600);
    }
    this.#noteSize(size);
    this.#limit = 2 * size + SPARE;
  }

  /** Gives its size, and adds to `places` whoever is to be told of theirs. */
  #writeAll(path: string, everything: Iterable<Kept>, places: [Kept, at: number][]): number {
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
        const isBundle = table === BUNDLE;
        const before = isBundle ? 0 : startIn({ table: BUNDLE, id: table }) + length;
        if (kept.placed) places.push([kept, size + before + startIn(kept)]);
        if (isBundle) {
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
    this.#opened = undefined;
    // Whoever still waits cannot be told more.
    this.#safe = this.#appended;
  }
}
