import {
  closeSync,
  constants,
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
function write(file: number, bytes: Uint8Array, at: number): void {
  let done = 0;
  while (done < bytes.length) done += writeSync(file, bytes, done, bytes.length - done, at + done);
}

/** Has a folder remember a file's new name, where the system and the drive let a program see to that. */
function syncFolder(folder: string): void {
  try {
    const file = openSync(folder, "r");
    try {
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
  } catch {
    // The file has its new name all the same.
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

/**
 * A file to which every change is appended as one checked frame, so that after a crash each change
 * is there whole or not at all. Now and then it is written anew with only what still holds.
 */
export class Journal {
  readonly #path: string;
  /** None until it is next needed. */
  #opened: number | undefined;
  #isClosed = false;
  #size = 0;
  /** How much of it was written when it was last written anew. */
  #base = 0;
  /** The size at which it is worth writing anew. */
  #limit = SPARE;
  /** How many changes were appended, and how many of them are safe from a power cut. */
  #appended = 0;
  #safe = 0;
  #syncing: Promise<void> | undefined;
  /** How many times it was written anew. */
  edition = 0;

  private constructor(path: string) {
    this.#path = path;
  }

  /** A damaged journal goes on with what could be read; `damagedFile` is the name it is kept as. */
  static open(path: string): {
    journal: Journal;
    found: Found[];
    damagedFile: string | undefined;
  } {
    const journal = new Journal(path);
    const pieces = piecesIn(journal.#file);
    const { changes: found, isDamaged, size } = readFrames(pieces);
    const bundled = found.filter(({ table }) => table === BUNDLE);
    journal.#size = pieces.size;
    journal.#base = bundled.reduce((sum, { length }) => sum + length, 0);
    journal.#limit = 2 * journal.#base + SPARE;
    if (isDamaged) return { journal, found, damagedFile: journal.setAside() };
    if (size < pieces.size) journal.#cut(size);
    return { journal, found, damagedFile: undefined };
  }

  get #file(): number {
    // Who still asks for something hears the same as when the program does not answer any more.
    if (this.#isClosed) throw refusal("quarn is ending", Code.Unavailable);
    // Windows cuts no file that is opened to append to it.
    this.#opened ??= openSync(this.#path, constants.O_RDWR | constants.O_CREAT, 0o600);
    return this.#opened;
  }

  #letGo(): void {
    const file = this.#file;
    // Another one may get its number next.
    this.#opened = undefined;
    closeSync(file);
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
      write(this.#file, frame, this.#size);
    } catch (error) {
      // Of a torn frame nothing may stay behind a later one that is shorter.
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
    try {
      await sync(this.#file);
    } catch (error) {
      // Written anew meanwhile, all of it is on the disk, and the file that was asked about closed.
      if (this.#safe < appended) throw error;
    }
    this.#safe = Math.max(this.#safe, appended);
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
      // Some systems rename nothing onto a file that is open.
      this.#letGo();
      renameSync(fresh, this.#path);
    } catch (error) {
      // The file in use goes on, and gets the room.
      rmSync(fresh, { force: true });
      this.#limit = 2 * this.#size;
      throw error;
    }
    this.#size = size;
    this.#base = size;
    this.#limit = 2 * size + SPARE;
    this.#safe = this.#appended;
    this.edition++;
    for (const [kept, at] of places) kept.placed?.(at);
    syncFolder(dirname(this.#path));
  }

  /** Gives its size, and adds to `places` whoever is to be told of theirs. */
  #writeAll(path: string, everything: Iterable<Kept>, places: [Kept, at: number][]): number {
    const file = openSync(path, "w", 0o600);
    let size = 0;
    const put = (bytes: Buffer) => {
      write(file, bytes, size);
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
    } catch {
      // The disk may be gone, which is no reason to go on.
    }
    this.#letGo();
    this.#isClosed = true;
    // Whoever still waits cannot be told more.
    this.#safe = this.#appended;
  }
}
