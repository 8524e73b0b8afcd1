/*
 * Keeps a record of each damaged file from when it is found until the same content comes again. A
 * find only leaves a record; tell(), called later, gathers those not yet told of into one notice,
 * then has lost previews, thumbnails and slices made anew. When the content comes back, came()
 * drops the record and slices the beds that had failed without it.
 */
import { rm } from "node:fs/promises";
import { dirname } from "node:path";
import { type Bed, type Entry, type Revision, SliceState } from "../../../protocol";
import { outdate } from "../beds/plates";
import { sha256On } from "../blobs";
import { libraryOf } from "../library/library";
import { readAgain } from "../library/read-again";
import { shapesOf } from "../library/reading";
import { notify } from "../notices/notifications";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { plain } from "../records";

interface Damaged {
  /** The file's hash. */
  id: string;
  /** Where it lies aside. */
  path: string;
  /**
   * Keeps a later tell() from naming the file again. found() sets it back to false, so a file
   * damaged a second time is told of a second time.
   */
  isTold: boolean;
}

const NAMES_TOLD = 8;

function listed(things: string, names: string[]): string {
  // With ten names this is 2, so eight are listed, followed by "and 2 more". With eight or fewer
  // it is zero or less and nothing is added.
  const more = names.length - NAMES_TOLD;
  const told = names.slice(0, NAMES_TOLD).join(", ");
  return names.length ? `${things}: ${told}${more > 0 ? ` and ${more} more` : ""}.` : "";
}

/** What can be made again from the file that a revision was read from. */
const derivedOf = ({ previewSha256, thumbnailSha256 }: Revision) => [
  previewSha256,
  thumbnailSha256,
];

const filesOfSlice = ({ summary }: Bed) => [
  summary?.meshSha256,
  summary?.thumbnailSha256,
  summary?.review?.geometrySha256,
];

/** Has the person know of damaged files, and makes them good where it can. */
class DamagedFiles {
  readonly #quarn: Quarn;
  readonly #damaged;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#damaged = quarn.records.table("damaged files", plain<Damaged>());
  }

  /** What a disk could not read before it may read now. */
  async putBack(): Promise<void> {
    // A file that still cannot be read, or whose bytes give another hash, stays where it lies and
    // is tried again next time.
    for (const { id, path } of this.#damaged.list())
      if ((await sha256On(path).catch(() => "")) === id) await this.#quarn.blobs.adopt(id, path);
  }

  found(id: string, path: string): void {
    console.error(`a file was damaged, and is kept as ${path}`);
    if (!this.#quarn.isClosed) this.#damaged.put({ id, path, isTold: false });
  }

  /** The same came again, and is whole: beds that failed without it are sliced. */
  came(id: string): void {
    const damaged = this.#quarn.isClosed ? undefined : this.#damaged.get(id);
    if (!damaged) return;
    this.#quarn.change(() => {
      this.#damaged.delete(id);
      for (const bed of this.#quarn.beds.list())
        if (bed.sliceState === SliceState.FAILED && shapesOf(bed.items).has(id))
          this.#sliceAgain(bed);
    });
    // The record is gone by now, so a removal that fails leaves a stray file and no record that
    // points to nothing.
    rm(damaged.path, { force: true }).catch(() => {});
  }

  /** Sees to those that were found since it last did. */
  tell(): void {
    const quarn = this.#quarn;
    const found = this.#damaged.list().filter(({ isTold }) => !isTold);
    if (found.length === 0) return;
    quarn.change(() => {
      for (const damaged of found) this.#damaged.put({ ...damaged, isTold: true });
      // Another folder may have held one of them too.
      const lost = found.filter(({ id }) => !quarn.blobs.has(id));
      if (lost[0]) this.#tell(new Set(lost.map(({ id }) => id)), dirname(lost[0].path));
    });
  }

  #tell(hashes: Set<string>, folder: string): void {
    const quarn = this.#quarn;
    const library = libraryOf(quarn);
    const isLost = (hash?: string) => hash !== undefined && hashes.has(hash);
    // Gives the revisions that lost their source or something derived from it. It serves twice: to
    // pick the parts to name, and to find what to read again.
    const lacks = (entry: Entry) =>
      library
        .revisions(entry.id)
        .filter((it) => [...derivedOf(it), library.source(it.id)?.sha256].some(isLost));
    const parts = quarn.entries.list().filter((entry) => lacks(entry).length > 0);
    const beds = quarn.beds
      .list()
      .filter((bed) => [...shapesOf(bed.items), ...filesOfSlice(bed)].some(isLost));
    const concerned = [
      listed(
        "Parts",
        parts.map(({ name }) => name),
      ),
      listed(
        "Beds",
        beds.map(({ title }) => title),
      ),
    ].filter(Boolean);
    notify(quarn, {
      title: "Some of quarn's files were damaged",
      body: `${concerned.join(" ") || "No part and no bed needs them."}\nquarn makes them anew where it can. A part that cannot be read after that has to be brought in again. What was damaged is kept in ${folder}.`,
      urgent: true,
    });
    // A revision that lost only its source is named in the notice but not read again, since what
    // was derived from it is still there.
    for (const entry of parts)
      for (const revision of lacks(entry))
        if (derivedOf(revision).some(isLost)) readAgain(quarn, entry.id, revision);
    for (const bed of beds)
      if (bed.sliceState === SliceState.READY && filesOfSlice(bed).some(isLost))
        this.#sliceAgain(bed);
  }

  #sliceAgain(bed: Bed): void {
    // outdate() changes the bed it is given, so it gets a copy, and the changed bed reaches the
    // table only through put().
    const outdated = { ...bed };
    outdate(outdated);
    this.#quarn.beds.put(outdated);
  }
}

export const damagedFilesOf = once((quarn) => new DamagedFiles(quarn));
