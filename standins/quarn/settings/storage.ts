import { existsSync, mkdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { Topic } from "../../../protocol";
import { driveOf, pathIn } from "../blobs";
import { isShared } from "../keeping/alone";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { found, invalid, refusal } from "../refusals";
import {
  claim,
  copyChecked,
  filesIn,
  isWithin,
  ownerOf,
  removeEmpty,
  samePlace,
} from "./file-folders";
import { usesOf } from "./storage-uses";

const INSIDE = "quarn files";

/** Free space is told in steps, since it never stands still. */
const STEP = 100_000_000;

const TELL_MS = 1000;

/** A whole move takes about this long, so that it can be watched. */
const MOVE_MS = 12_000;

/** How often it is looked whether a drive has come or gone. */
const LOOK_MS = 2000;

/** After this long, files that could not be moved are tried again. */
const AGAIN_MS = 3000;

interface Move {
  from: string[];
  doneBytes: number;
  totalBytes: number;
  problem: string;
}

/** Its drive can only be read, as systems have it once it fails. */
const isReadOnly = (error: unknown) => (error as NodeJS.ErrnoException).code === "EROFS";

/** Where the files are kept, and their way to another folder. */
class Storage {
  readonly #quarn: Quarn;
  #move: Move | undefined;
  #counting: ReturnType<typeof usesOf> | undefined;
  #toldAt = 0;
  #ended = false;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
  }

  start(): void {
    const { blobs } = this.#quarn;
    this.#quarn.atEnd(() => {
      this.#ended = true;
    });
    blobs.clearArriving();
    // The drive may have come back while this program was not running.
    this.#takeWaiting();
    if (blobs.others.length > 0) this.#carry();
    let was = blobs.away?.folder;
    this.#quarn.every(LOOK_MS, () => {
      const now = blobs.away?.folder;
      if (now === was) return;
      was = now;
      this.#driveChanged();
    });
  }

  async report() {
    const { blobs, isAccount } = this.#quarn;
    // Whoever asks meanwhile gets the same count.
    this.#counting ??= usesOf(this.#quarn).finally(() => {
      this.#counting = undefined;
    });
    const uses = await this.#counting;
    const move = this.#move && {
      from: this.#move.from,
      doneBytes: BigInt(this.#move.doneBytes),
      totalBytes: BigInt(this.#move.totalBytes),
      problem: this.#move.problem,
      waitingFor: blobs.away?.drive,
    };
    const totalBytes = uses.reduce((sum, { bytes }) => sum + bytes, 0n);
    return { folder: isAccount ? undefined : this.#folder(), uses, totalBytes, move };
  }

  /** Begins to move every file into a folder, or back to the server's own. */
  moveTo(folder: string): void {
    const { blobs, isAccount } = this.#quarn;
    if (isAccount) throw refusal("Your account keeps the files");
    if (folder && !isAbsolute(folder)) throw invalid("Name the folder from the top of its drive");
    if (folder && !existsSync(folder)) throw refusal(`There is no folder ${folder}`);
    if (folder && blobs.places.some((place) => isWithin(folder, place)))
      throw refusal("quarn keeps its files in that folder already. Choose one outside it.");
    const to = folder ? this.#placeIn(folder) : blobs.own;
    if (to === blobs.folder) {
      this.#driveChanged();
      return;
    }
    // A move that is under way turns to the new folder, from wherever its files are by now.
    const others = [...new Set([...blobs.others, blobs.folder])].filter((other) => other !== to);
    this.#keep(to, others);
    this.#carry();
  }

  /** This quarn's own place in a folder where another one may keep its files too. */
  #placeIn(folder: string): string {
    const { blobs, identity } = this.#quarn;
    const inside = join(folder, INSIDE);
    const known = blobs.places.find((place) => samePlace(place, inside));
    if (known) return known;
    const own = join(inside, identity.id);
    const ours = [inside, own].find((place) => ownerOf(place).id === identity.id);
    const place = ours ?? (existsSync(inside) ? own : inside);
    const { place: before } = ownerOf(place);
    try {
      mkdirSync(place, { recursive: true, mode: 0o700 });
      claim(place, identity.id);
    } catch {
      throw refusal(`quarn cannot write in ${folder}`);
    }
    // Its drive may be connected under another name than before.
    const now = (one: string) => (one === before && !existsSync(one) ? place : one);
    if (ours) this.#keep(now(blobs.folder), [...new Set(blobs.others.map(now))]);
    return place;
  }

  /** The drive that holds the files is taken away; no name brings it back. */
  setAway(drive: string): void {
    this.#quarn.blobs.taken = drive;
    this.#driveChanged();
  }

  #driveChanged(): void {
    if (this.#takeWaiting()) this.#carry();
    this.#tell();
  }

  /** What came while the drive was away is to follow the rest; false when there is none, or no drive. */
  #takeWaiting(): boolean {
    const { blobs } = this.#quarn;
    if (blobs.away || filesIn(blobs.waiting).length === 0) return false;
    this.#keep(blobs.folder, [...new Set([...blobs.others, blobs.waiting])]);
    return true;
  }

  locate(hash: string) {
    const { blobs, identity } = this.#quarn;
    const computer = identity.name;
    const drive = blobs.missing(hash);
    if (drive) return { missing: true, elsewhere: `on ${drive}`, computer };
    return { path: blobs.path(found(blobs.has(hash) ? hash : undefined, "the file")), computer };
  }

  #folder() {
    const { blobs } = this.#quarn;
    const { folder, waiting } = blobs;
    const away = blobs.away?.folder === folder ? blobs.away.drive : "";
    const { bsize, blocks } = blobs.disk;
    const late = away ? filesIn(waiting) : [];
    return {
      path: folder,
      drive: away || driveOf(folder),
      own: folder === blobs.own,
      connected: !away,
      freeBytes: BigInt(Math.floor(blobs.room / STEP) * STEP),
      sizeBytes: BigInt(bsize * blocks),
      waitingFiles: late.length,
      waitingBytes: BigInt(late.reduce((sum, hash) => sum + blobs.size(hash), 0)),
    };
  }

  #keep(folder: string, others: string[]): void {
    const { blobs, storage } = this.#quarn;
    Object.assign(blobs, { folder, others });
    storage.value = { folder: folder === blobs.own ? "" : folder, others };
  }

  #carry(): void {
    this.#moveAll().catch((error) => console.error("moving the files:", error));
  }

  /** Brings the files of all other folders to the one in use. */
  async #moveAll(): Promise<void> {
    const { blobs, clock } = this.#quarn;
    const under = this.#move;
    const move = { from: blobs.others, doneBytes: 0, totalBytes: 0, problem: "" };
    this.#move = move;
    this.#tell();
    // The one before ends at its next file.
    if (under) await clock.takes(TELL_MS);
    /** Where a copy of this quarn's data needs them too, or nothing can be removed, they stay as well. */
    const staying = new Set<string>();
    const leftBehind = new Set<string>();
    const isDone = (from: string, hash: string) =>
      leftBehind.has(pathIn(from, hash)) ||
      (staying.has(from) && existsSync(pathIn(blobs.folder, hash)));
    const left = () =>
      blobs.others.flatMap((from) =>
        filesIn(from)
          .filter((hash) => !isDone(from, hash))
          .map((hash) => ({ from, hash })),
      );
    const goesOn = () => this.#move === move && !this.#ended;
    for (;;) {
      while (blobs.away && goesOn()) await clock.takes(TELL_MS);
      if (!goesOn()) return;
      for (const from of blobs.others)
        if (await isShared(this.#quarn, from).catch(() => true)) staying.add(from);
      const files = left();
      // Those on a drive that has just gone are not there to be counted.
      if (files.length === 0 && blobs.away) continue;
      if (files.length === 0) break;
      const bytes = files.reduce((sum, { hash }) => sum + blobs.size(hash), 0);
      move.totalBytes = move.doneBytes + bytes;
      for (const { from, hash } of files) {
        while (blobs.away && goesOn()) await clock.takes(TELL_MS);
        if (!goesOn()) return;
        const size = blobs.size(hash);
        try {
          await copyChecked(from, blobs.folder, hash);
          // A move that this one follows may just have taken it along.
          if (!staying.has(from))
            await rm(pathIn(from, hash), { force: true }).catch((error: unknown) => {
              if (!isReadOnly(error)) throw error;
              staying.add(from);
            });
          move.doneBytes += size;
          move.problem = "";
        } catch (error) {
          console.error("moving a file:", error);
          // One that is damaged stays behind, and the others go on.
          if (await this.#isDamaged(from, hash)) {
            leftBehind.add(pathIn(from, hash));
            move.doneBytes += size;
          } else move.problem = `The file ${hash.slice(0, 8)} could not be written there`;
        }
        await clock.takes(MOVE_MS / files.length);
        if (Date.now() - this.#toldAt > TELL_MS) this.#tell();
      }
      if (move.problem) await clock.takes(AGAIN_MS);
    }
    if (!goesOn()) return;
    const emptied = blobs.others;
    this.#keep(blobs.folder, []);
    this.#move = undefined;
    for (const other of emptied) if (!staying.has(other)) await removeEmpty(other);
    this.#tell();
  }

  #isDamaged(from: string, hash: string): Promise<boolean> {
    const { blobs } = this.#quarn;
    const path = pathIn(from, hash);
    return blobs.setAsideDamaged(path, hash).catch((error: unknown) => {
      if (!isReadOnly(error)) return false;
      // It is, and cannot be set aside there.
      blobs.keeper?.lost(hash, path);
      return true;
    });
  }

  #tell(): void {
    this.#toldAt = Date.now();
    this.#quarn.changes.tell(Topic.STORAGE);
    this.#quarn.changes.send();
  }
}

export const storageOf = once((quarn) => new Storage(quarn));
