import { readdirSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { Topic } from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import type { Touched } from "../records";
import { filesByGroup } from "../settings/file-folders";
import { plain } from "../table";
import { isAlone } from "./alone";
import { BUNDLE, type Kept } from "./frames";
import { addHashesIn, addHashesOn } from "./hashes-in";

/** How often it is looked which files nobody names; longer for a program that does not run all day. */
const LOOK_AGAIN_MS = 20 * 3_600_000;
const IS_DUE_EVERY_MS = 10 * 60_000;

/**
 * A file goes when so many looks in a row found no record that names it, and nobody asked for it
 * meanwhile: a page that was left open over a long holiday may still take back what it did, paste what
 * it copied, or bring in what it has sent. Counted are looks, not days, as nobody can change anything
 * while the program does not run, and clocks are set wrong.
 */
export const LOOKS = 100;
/** The same for what is made again whenever it is needed. */
const LOOKS_IF_MADE = 1;

/** What is read or changed at once, in bytes and in files: it takes a few milliseconds. */
const AT_ONCE = 2 ** 20;
const FILES_AT_ONCE = 200;

/**
 * Tables that hold no file: those below name them only to look after them, and answers are kept for a
 * shorter time than a file that was in one.
 */
const HOLD_NONE = new Set(["spare files", "files made here", "answers"]);

const mayHold = ({ table, id }: Kept) => !HOLD_NONE.has(table === BUNDLE ? id : table);

/** Finds the files that no record names any more, and removes them some time after. */
class UnusedFiles {
  readonly #quarn: Quarn;
  /** Since which look nobody has named a file or asked for it. */
  readonly #spare;
  /** What slices are made of. */
  readonly #made;
  /** What lay here when the records began anew, and may belong to those that are missing. */
  readonly #before;
  readonly #last;
  readonly #tidying: ((no: number) => Promise<void>)[] = [];
  #isLooking = false;

  constructor(quarn: Quarn) {
    const { records } = quarn;
    this.#quarn = quarn;
    this.#spare = records.table("spare files", plain<{ id: string; since: number }>());
    this.#made = records.table("files made here", plain<{ id: string }>());
    this.#before = records.table("files from before", plain<{ id: string }>());
    this.#last = quarn.note("last look at the files", { no: 0, at: 0 });
    records.follow((touched) => this.#see(touched));
  }

  start(): void {
    const complain = (error: unknown) =>
      console.error("looking for files that nobody needs:", error);
    // Others there are to know of this one, however short it runs.
    const { blobs } = this.#quarn;
    if (!blobs.driveAway(blobs.folder)) isAlone(this.#quarn).catch(complain);
    this.#quarn.every(IS_DUE_EVERY_MS, () => {
      const { at } = this.#last.value;
      if (Math.abs(this.#quarn.clock.now() - at) < LOOK_AGAIN_MS) return;
      this.look().catch(complain);
    });
  }

  /** Has `tidy` delete records that are of no use any more before each look, whose number it is told. */
  tidyFirst(tidy: (no: number) => Promise<void>): void {
    this.#tidying.push(tidy);
  }

  asked(hash: string): void {
    if (!this.#quarn.isClosed && this.#spare.has(hash)) this.#spare.delete(hash);
  }

  /** These can be made again, so they need not be kept for long. */
  canMakeAgain(hashes: readonly string[]): void {
    if (this.#quarn.isClosed) return;
    this.#quarn.change(() => {
      for (const id of hashes) if (id) this.#made.put({ id });
    });
  }

  /** With records gone, nothing may name these; a person may put a copy of the records back. */
  keepForLostRecords(hashes: readonly string[]): void {
    this.#quarn.change(() => {
      for (const id of hashes) this.#before.put({ id });
    });
  }

  /** What a record names again is spare no more, as part of the very same change. */
  #see(touched: Touched): void {
    if (this.#spare.size === 0) return;
    const named = new Set<string>();
    for (const kept of touched.written())
      if (kept.bytes && mayHold(kept)) addHashesIn(kept.bytes, named);
    for (const hash of named) this.#spare.delete(hash);
  }

  async look(): Promise<void> {
    const { blobs, clock } = this.#quarn;
    // On a drive that is away they cannot be seen.
    if (this.#isLooking || blobs.driveAway(blobs.folder)) return;
    this.#isLooking = true;
    try {
      if (!(await isAlone(this.#quarn))) return;
      const no = this.#last.value.no + 1;
      for (const tidy of this.#tidying) await tidy(no);
      const named = await this.#named();
      const there = new Set<string>();
      for (const place of blobs.places)
        for (const hashes of filesByGroup(place)) {
          await setImmediate();
          for (const hash of hashes) there.add(hash);
        }
      let removed = 0;
      await this.#each(new Set([...there, ...this.#spare.rows.keys()]), (id) => {
        const isSpare = there.has(id) && !named.has(id);
        if (!isSpare) this.#spare.delete(id);
        else if (!this.#spare.has(id)) this.#spare.put({ id, since: no });
        else if (this.#isOver(id, no) && this.#remove(id)) removed++;
      });
      if (this.#quarn.isClosed) return;
      this.#last.value = { no, at: clock.now() };
      if (removed === 0) return;
      this.#quarn.changes.tell(Topic.STORAGE);
      this.#quarn.changes.send();
    } finally {
      this.#isLooking = false;
    }
  }

  #isOver(id: string, no: number): boolean {
    const since = this.#spare.get(id)?.since ?? no;
    return no - since >= (this.#made.has(id) ? LOOKS_IF_MADE : LOOKS);
  }

  /** False where the system does not let go of a file yet. */
  #remove(id: string): boolean {
    try {
      this.#quarn.blobs.remove(id);
    } catch {
      return false;
    }
    this.#spare.delete(id);
    this.#made.delete(id);
    return true;
  }

  /** Some at a time, so that nobody waits; all records may be replaced, or closed, in between. */
  async #each(hashes: Iterable<string>, work: (hash: string) => void): Promise<void> {
    const left = [...hashes];
    while (left.length > 0) {
      await setImmediate();
      if (this.#quarn.isClosed || this.#quarn.isResting) return;
      this.#quarn.change(() => left.splice(-FILES_AT_ONCE).forEach(work));
    }
  }

  /** The hashes in all records. Those written meanwhile were seen as they were. */
  async #named(): Promise<Set<string>> {
    const named = new Set<string>();
    let read = 0;
    for (const kept of this.#quarn.records.everything()) {
      if (this.#quarn.isClosed) return named;
      const bytes = mayHold(kept) ? kept.bytes : undefined;
      if (!bytes) continue;
      addHashesIn(bytes, named);
      read += bytes.length;
      if (read < AT_ONCE) continue;
      read = 0;
      await setImmediate();
    }
    // Damaged records that were set aside, and copies that somebody made of them.
    for (const entry of readdirSync(this.#quarn.folder, { withFileTypes: true }))
      if (entry.isFile() && /^records./.test(entry.name))
        await addHashesOn(join(this.#quarn.folder, entry.name), named);
    return named;
  }
}

export const unusedFilesOf = once((quarn) => new UnusedFiles(quarn));
