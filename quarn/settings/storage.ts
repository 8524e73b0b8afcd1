import { existsSync, statSync } from "node:fs";
import { isAbsolute } from "node:path";
import { Code, ConnectError } from "@connectrpc/connect";
import { Topic } from "../../protocol";
import { diskOf, driveOf, makeFolder, pathIn } from "../blobs";
import { isShared } from "../keeping/alone";
import { noteDeed } from "../keeping/last-deed";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { found, invalid, refusal, sentenceOf, unkept } from "../refusals";
import {
  claim,
  clearArriving,
  filesIn,
  holdsMore,
  isOfCopy,
  isWithin,
  ownerOf,
  placeIn,
  removeCopies,
} from "./file-folders";
import { usesOf } from "./storage-uses";

/** Free space is told in steps, since it never stands still. */
const STEP = 100_000_000;

/** How often it is looked whether a drive has come or gone, and told how far a move is. */
const LOOK_MS = 2000;

/** How often files that could not be moved are tried again. */
const AGAIN_MS = 60_000;

/** How far the files are on their way to another folder. */
interface Move {
  doneBytes: bigint;
  totalBytes: bigint;
  problem: string;
}

/** Why files do not come to a folder, for a sentence that goes on. */
function whyNot(error: unknown, to: string): string {
  const { code, rawMessage } = ConnectError.from(error);
  if (code === Code.ResourceExhausted) return `There is not enough room for all files in ${to}`;
  return code === Code.Internal ? `quarn cannot write in ${to}` : rawMessage;
}

/**
 * Where the files are kept, and their way to another folder: all are copied there, then that is the
 * folder in use, and only then they go where they were. So a move can be given up at any moment.
 */
class Storage {
  readonly #quarn: Quarn;
  #move: Move | undefined;
  #isBusy = false;
  #counting: ReturnType<typeof usesOf> | undefined;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
  }

  start(): void {
    const { blobs } = this.#quarn;
    for (const place of [...blobs.places, this.#target]) clearArriving(place);
    let was = blobs.away;
    this.#quarn.every(LOOK_MS, () => {
      const isNews = blobs.away !== was;
      was = blobs.away;
      if (isNews || this.#isBusy) this.#tell();
      if (!this.#move?.problem) void this.#goOn();
    });
    this.#quarn.every(AGAIN_MS, () => this.#goOn());
    void this.#goOn();
  }

  async report() {
    const { blobs, isAccount, storage } = this.#quarn;
    // Whoever asks meanwhile gets the same count.
    this.#counting ??= usesOf(this.#quarn).finally(() => {
      this.#counting = undefined;
    });
    const { uses, isWhole } = await this.#counting;
    const { to } = storage.value;
    // Nobody waits for a drive with files that nobody needs.
    const awaited = [to, ...(isWhole ? [] : blobs.others)].filter(Boolean);
    const waitingFor = awaited.map((place) => blobs.driveAway(place)).find(Boolean);
    const isMoving = to || this.#move || waitingFor;
    return {
      folder: isAccount ? undefined : this.#folder(),
      uses,
      totalBytes: uses.reduce((sum, { bytes }) => sum + bytes, 0n),
      move: isMoving ? { ...this.#move, from: this.#sources, waitingFor } : undefined,
    };
  }

  /** Has every file go into a folder, or back to the server's own. The one in use ends a move. */
  moveTo(folder: string): void {
    const { blobs, identity, isAccount, storage } = this.#quarn;
    if (isAccount) throw refusal("Your account keeps the files");
    if (folder && !isAbsolute(folder)) throw invalid("Name the folder from the top of its drive");
    if (folder && !existsSync(folder)) throw refusal(`There is no folder ${folder}`);
    if (folder && [...blobs.places, this.#target].some((place) => isWithin(folder, place)))
      throw refusal("quarn keeps its files in that folder already. Choose one outside it.");
    const to = folder ? placeIn(folder, identity.id) : blobs.own;
    if (to !== blobs.folder && to !== this.#target)
      try {
        this.#weigh(new Set(blobs.places.flatMap(filesIn)), to);
        makeFolder(to);
        if (folder && ownerOf(to).id !== identity.id) claim(to, this.#quarn);
      } catch (error) {
        throw refusal(whyNot(unkept(error), folder || "quarn's own folder"));
      }
    const { to: before, ...kept } = storage.value;
    // What was copied to another folder meanwhile goes there again.
    const isLeft = before !== "" && before !== to && !blobs.driveAway(before);
    const others = isLeft ? [...new Set([...kept.others, before])] : kept.others;
    this.#keep({ ...kept, others, to: to === blobs.folder ? "" : to });
    const isNews = storage.value.to !== before;
    this.#quarn.records.afterwards(() => {
      if (isNews) this.#move = undefined;
      this.#tell();
      void this.#goOn();
    });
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
    const path = this.#target;
    const away = blobs.driveAway(path);
    const { free, size } = diskOf(path);
    const late = away ? filesIn(blobs.waiting) : [];
    return {
      path,
      drive: away || driveOf(path),
      own: path === blobs.own,
      connected: !away,
      freeBytes: BigInt(Math.floor(free / STEP) * STEP),
      sizeBytes: BigInt(size),
      waitingFiles: late.length,
      waitingBytes: BigInt(late.reduce((sum, hash) => sum + blobs.size(hash), 0)),
    };
  }

  /** Where the files are to be. */
  get #target(): string {
    const { blobs, storage } = this.#quarn;
    return storage.value.to || blobs.folder;
  }

  /** Where else there may be some. */
  get #sources(): string[] {
    const { blobs } = this.#quarn;
    const isSource = (place: string) =>
      place === blobs.waiting ? filesIn(place).length > 0 : existsSync(place);
    return blobs.places.filter((place) => place !== this.#target && isSource(place));
  }

  /** Goes on with the one move that there is, if any: it may have waited for a drive or for room. */
  async #goOn(): Promise<void> {
    const { blobs } = this.#quarn;
    const to = this.#target;
    if (this.#isBusy || blobs.driveAway(to)) return;
    if (to === blobs.folder && this.#sources.length === 0) {
      this.#move = undefined;
      return;
    }
    this.#isBusy = true;
    this.#move ??= { doneBytes: 0n, totalBytes: 0n, problem: "" };
    const move = this.#move;
    move.doneBytes = 0n;
    const copied = new Set<string>();
    const copy = () => this.#copyAll(to, move, copied);
    try {
      // Some may come where they were until the new folder is in use.
      const isThere = (await copy()) && (await this.#use(to)) && (await copy());
      if (isThere && (await this.#leaveOthers(to))) this.#move = undefined;
    } catch (error) {
      if (!blobs.driveAway(to)) move.problem = whyNot(error, to);
    }
    this.#isBusy = false;
    this.#tell();
    // Somebody wants them elsewhere by now.
    if (this.#target !== to) await this.#goOn();
  }

  /** Whether the files are still to go there, and can. */
  #mayGoTo(to: string): boolean {
    const { blobs, isClosed } = this.#quarn;
    return !isClosed && this.#target === to && !blobs.driveAway(to);
  }

  /** Whether all that can be had is there. Those `done` are there, or nowhere whole. */
  async #copyAll(to: string, move: Move, done: Set<string>): Promise<boolean> {
    const { blobs } = this.#quarn;
    const left = () => new Set(this.#sources.flatMap(filesIn).filter((hash) => !done.has(hash)));
    for (let files = left(); files.size > 0; files = left()) {
      move.totalBytes = move.doneBytes + this.#weigh(files, to);
      for (const hash of files) {
        if (!this.#mayGoTo(to)) return false;
        const size = BigInt(blobs.size(hash));
        // One that is damaged stays behind, and the others go on.
        if (!(await blobs.copyTo(to, hash)) && blobs.missing(hash)) continue;
        done.add(hash);
        move.doneBytes += size;
        move.problem = "";
      }
    }
    return this.#mayGoTo(to);
  }

  /** Keeps the files there from now on. */
  async #use(to: string): Promise<boolean> {
    const { blobs, records } = this.#quarn;
    // The same folder may have had another name before, as drives do.
    const { place: before } = ownerOf(to);
    const others = [...blobs.others, blobs.folder].filter((one) => one !== to && one !== before);
    if (to !== blobs.own) claim(to, this.#quarn);
    this.#keep({ folder: to === blobs.own ? "" : to, others: [...new Set(others)], to: "" });
    // What cannot be taken back waits until it is written down.
    await records.kept().catch((error) => {
      throw refusal(sentenceOf(error));
    });
    return this.#mayGoTo(to);
  }

  /** Takes the files from where they were; false when that is to go on. */
  async #leaveOthers(to: string): Promise<boolean> {
    const { blobs, storage } = this.#quarn;
    for (const place of this.#sources) {
      try {
        // Where a copy of this quarn's data needs them too, they stay.
        if (!isOfCopy(place, this.#quarn) && !(await isShared(this.#quarn, place)))
          await removeCopies(place, to, () => this.#mayGoTo(to));
      } catch (error) {
        // Unplugged meanwhile, they go once it is back.
        if (blobs.driveAway(place)) continue;
        console.error(`files that have left ${place} stay there too: ${error}`);
      }
      if (!this.#mayGoTo(to)) return false;
      if (await holdsMore(place, to))
        throw refusal(`Some files in ${place} cannot be read at the moment`);
      this.#keep({ ...storage.value, others: blobs.others.filter((other) => other !== place) });
    }
    return true;
  }

  #keep(places: Quarn["storage"]["value"]): void {
    this.#quarn.change(() => {
      this.#quarn.storage.value = places;
      noteDeed(this.#quarn);
    });
  }

  /** How large files are. Refuses where there is no room for them. */
  #weigh(files: Set<string>, to: string): bigint {
    const { blobs } = this.#quarn;
    const { device, free } = diskOf(to);
    let [all, more] = [0, 0];
    for (const hash of files) {
      const file = statSync(blobs.path(hash), { throwIfNoEntry: false });
      all += file?.size ?? 0;
      // On the same disk it takes no room of its own.
      if (file && file.dev !== device && !existsSync(pathIn(to, hash))) more += file.size;
    }
    if (more > free) throw refusal("", Code.ResourceExhausted);
    return BigInt(all);
  }

  #tell(): void {
    this.#quarn.changes.tell(Topic.STORAGE);
    this.#quarn.changes.send();
  }
}

export const storageOf = once((quarn) => new Storage(quarn));
