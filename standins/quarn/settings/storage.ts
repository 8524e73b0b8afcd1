import { existsSync, readdirSync, statfsSync } from "node:fs";
import { copyFile, mkdir, readFile, rm } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { StorageKind, Topic } from "../../../protocol";
import { sha256 } from "../blobs";
import { libraryOf } from "../library/library";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { found, invalid, refusal } from "../refusals";

const INSIDE = "quarn files";

/** Free space is told in steps, since it never stands still. */
const STEP = 100_000_000;

const TELL_MS = 1000;

/** A whole move takes about this long, so that it can be watched. */
const MOVE_MS = 12_000;

type Move = { from: string[]; doneBytes: number; totalBytes: number; problem: string };

/** Where the files are kept, and their way to another folder. */
class Storage {
  readonly #quarn: Quarn;
  readonly #own: string;
  readonly #place;
  #move: Move | undefined;
  #ended = false;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#own = quarn.blobs.folder;
    this.#place = quarn.note("storage", { folder: "", movingTo: "" });
  }

  start(): void {
    const { folder, movingTo } = this.#place.value;
    this.#quarn.atEnd(() => {
      this.#ended = true;
    });
    if (folder) this.#quarn.blobs.folder = folder;
    if (folder && !existsSync(folder)) this.#quarn.blobs.away = driveOf(folder) || "The drive";
    else if (movingTo) this.#go(movingTo);
  }

  report() {
    const { blobs } = this.#quarn;
    const uses = this.#uses();
    const totalBytes = uses.reduce((sum, { bytes }) => sum + bytes, 0n);
    const connected = !blobs.away;
    const { bsize, bavail, blocks } = statfsSync(connected ? this.#made(blobs.folder) : this.#own);
    return {
      folder: {
        path: blobs.folder,
        drive: blobs.away || driveOf(blobs.folder),
        own: blobs.folder === this.#own,
        connected,
        freeBytes: BigInt(Math.floor((bsize * bavail) / STEP) * STEP),
        sizeBytes: BigInt(bsize * blocks),
      },
      uses,
      totalBytes,
      move: this.#move && {
        from: this.#move.from,
        doneBytes: BigInt(this.#move.doneBytes),
        totalBytes: BigInt(this.#move.totalBytes),
        problem: this.#move.problem,
      },
    };
  }

  /** Begins to move every file into a folder, or back to the server's own. */
  moveTo(folder: string): void {
    if (folder && !isAbsolute(folder)) throw invalid("Name the folder from the top of its drive");
    if (folder && !existsSync(folder)) throw refusal(`There is no folder ${folder}`);
    if (this.#move) throw refusal("The files are already on their way to another folder");
    if (this.#quarn.blobs.away) throw refusal(`${this.#quarn.blobs.away} is not connected`);
    const to = folder ? join(folder, INSIDE) : this.#own;
    if (to === this.#quarn.blobs.folder) return;
    this.#place.value = { ...this.#place.value, movingTo: to };
    this.#go(to);
  }

  locate(hash: string) {
    const { blobs, identity } = this.#quarn;
    const computer = identity.name;
    if (blobs.away) return { missing: true, elsewhere: `on ${blobs.away}`, computer };
    return { path: blobs.path(found(blobs.has(hash) ? hash : undefined, "the file")), computer };
  }

  #made(folder: string): string {
    return existsSync(folder) ? folder : this.#quarn.folder;
  }

  #go(to: string): void {
    const from = this.#quarn.blobs.folder;
    this.#move = { from: [from], doneBytes: 0, totalBytes: 0, problem: "" };
    this.#tell();
    this.#copy(from, to)
      .catch((error: Error) => {
        if (this.#ended) return;
        console.error(`moving the files: ${error.message}`);
        this.#place.value = { ...this.#place.value, movingTo: "" };
      })
      .finally(() => {
        if (this.#ended) return;
        this.#move = undefined;
        this.#tell();
      });
  }

  async #copy(from: string, to: string): Promise<void> {
    const { blobs, clock } = this.#quarn;
    const move = this.#move as Move;
    const files = filesIn(from);
    move.totalBytes = files.reduce((sum, hash) => sum + blobs.size(hash), 0);
    let told = Date.now();
    for (const hash of files) {
      if (this.#ended) return;
      await copyChecked(from, to, hash);
      move.doneBytes += blobs.size(hash);
      await clock.takes(MOVE_MS / files.length);
      if (Date.now() - told < TELL_MS) continue;
      told = Date.now();
      this.#tell();
    }
    // What came meanwhile went to the old folder.
    for (let late = newIn(from, to); late.length > 0; late = newIn(from, to))
      for (const hash of late) await copyChecked(from, to, hash);
    if (this.#ended) return;
    blobs.folder = to;
    this.#place.value = { folder: to === this.#own ? "" : to, movingTo: "" };
    await rm(from, { recursive: true, force: true });
  }

  #tell(): void {
    this.#quarn.changes.tell(Topic.STORAGE);
    this.#quarn.changes.send();
  }

  #uses() {
    const kinds = new Map<string, StorageKind>();
    const { entries, slices, jobs, blobs } = this.#quarn;
    const mark = (kind: StorageKind, ...hashes: (string | undefined)[]) => {
      for (const hash of hashes) if (hash && !kinds.has(hash)) kinds.set(hash, kind);
    };
    for (const { id, onshape } of entries.list())
      for (const revision of libraryOf(this.#quarn).revisions(id)) {
        mark(StorageKind.PICTURES, revision.thumbnailSha256);
        const kind = onshape ? StorageKind.ONSHAPE : StorageKind.PARTS;
        mark(kind, revision.previewSha256, libraryOf(this.#quarn).source(revision.id)?.sha256);
      }
    for (const { summary } of slices.list()) {
      mark(StorageKind.SLICES, summary?.meshSha256, summary?.review?.geometrySha256);
      mark(StorageKind.PICTURES, summary?.thumbnailSha256);
    }
    for (const { timelapse } of jobs.list()) mark(StorageKind.TIMELAPSE, timelapse?.sha256);
    const uses = new Map<StorageKind, { kind: StorageKind; files: bigint; bytes: bigint }>();
    for (const hash of blobs.away ? [] : filesIn(blobs.folder)) {
      const kind = kinds.get(hash) ?? StorageKind.OTHER;
      const use = uses.get(kind) ?? { kind, files: 0n, bytes: 0n };
      use.files += 1n;
      use.bytes += BigInt(blobs.size(hash));
      uses.set(kind, use);
    }
    return [...uses.values()].sort((a, b) => a.kind - b.kind);
  }
}

export const storageOf = once((quarn) => new Storage(quarn));

function driveOf(folder: string): string {
  return /^(?:\/Volumes|\/media\/[^/]+|\/mnt)\/([^/]+)/.exec(folder)?.[1] ?? "";
}

function filesIn(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { recursive: true })
    .map((path) => String(path).slice(-64))
    .filter((name) => /^[0-9a-f]{64}$/.test(name))
    .sort();
}

const pathIn = (folder: string, hash: string) => join(folder, hash.slice(0, 2), hash);

const newIn = (from: string, to: string) =>
  filesIn(from).filter((hash) => !existsSync(pathIn(to, hash)));

async function copyChecked(from: string, to: string, hash: string): Promise<void> {
  const path = pathIn(to, hash);
  await mkdir(join(to, hash.slice(0, 2)), { recursive: true, mode: 0o700 });
  await copyFile(pathIn(from, hash), path);
  if (sha256(await readFile(path)) !== hash) throw new Error(`${hash} did not arrive whole`);
}
