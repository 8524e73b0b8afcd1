import { rm } from "node:fs/promises";
import { dirname } from "node:path";
import { type Bed, DeriveState, type Entry, type Revision, SliceState } from "../../protocol";
import { outdate } from "../beds/plates";
import { sha256On } from "../blobs";
import { libraryOf } from "../library/library";
import { readAgain } from "../library/read-again";
import { shapesOf } from "../library/reading";
import { notify, withdraw } from "../notices/notifications";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { plain } from "../table";

interface Damaged {
  /** The file's hash. */
  id: string;
  /** Where it lies aside; empty when it is gone. */
  path: string;
  isTold: boolean;
}

const NOTICE = "damaged-files";
const NAMES_TOLD = 8;

function listed(things: string, names: string[]): string {
  const more = names.length - NAMES_TOLD;
  const told = names.slice(0, NAMES_TOLD).join(", ");
  return names.length ? `${things}: ${told}${more > 0 ? ` and ${more} more` : ""}.` : "";
}

/** What can be made again from the file that a revision was read from. */
const derivedOf = ({ previewSha256, thumbnailSha256 }: Revision) => [
  previewSha256,
  thumbnailSha256,
];

const filesOfSlice = ({ summary }: Bed): string[] =>
  summary
    ? [summary.meshSha256, summary.thumbnailSha256, summary.review?.geometrySha256 ?? ""]
    : [];

const filesOfBed = (bed: Bed): string[] => [...shapesOf(bed.items), ...filesOfSlice(bed)];

/** Has the person know of files that are damaged or gone, and makes them anew where it can. */
class DamagedFiles {
  readonly #quarn: Quarn;
  readonly #damaged;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#damaged = quarn.records.table("damaged files", plain<Damaged>());
  }

  /** Somebody may have put a copy back, and what a disk could not read before it may read now. */
  async putBack(): Promise<void> {
    const { blobs } = this.#quarn;
    for (const { id, path } of this.#damaged.list())
      if (!(await blobs.isWhole(id)) && path && (await sha256On(path).catch(() => "")) === id)
        await blobs.adopt(id, path);
  }

  found(id: string, path = ""): void {
    if (this.#quarn.isClosed) return;
    const known = this.#damaged.get(id);
    // Somebody may have missed it while it was being set aside.
    if (known && (known.path || !path)) return;
    console.error(path ? `a file was damaged, and is kept as ${path}` : `the file ${id} is gone`);
    this.#damaged.put({ id, path, isTold: false });
  }

  /** It is whole again: parts that could not be read without it are, and beds that failed are sliced. */
  came(id: string): void {
    const damaged = this.#quarn.isClosed ? undefined : this.#damaged.get(id);
    if (!damaged) return;
    this.#quarn.change(() => {
      this.#damaged.delete(id);
      for (const bed of this.#quarn.beds.list())
        if (bed.sliceState === SliceState.FAILED && shapesOf(bed.items).has(id))
          this.#sliceAgain(bed);
      for (const { entry, revisions } of this.#partsWith(new Set([id])))
        for (const revision of revisions)
          if (revision.deriveState === DeriveState.FAILED)
            readAgain(this.#quarn, entry.id, revision);
      if (this.#damaged.size === 0) withdraw(this.#quarn, (notice) => notice.id === NOTICE);
    });
    if (damaged.path) rm(damaged.path, { force: true }).catch(() => {});
  }

  /** Tells of them once there are more than it told of, and sees to the new ones. */
  tell(): void {
    if (this.#damaged.list().every(({ isTold }) => isTold)) return;
    this.#quarn.change(() => {
      // Another folder may have held one of them too.
      for (const { id } of this.#damaged.list()) if (this.#quarn.blobs.has(id)) this.came(id);
      this.#forgetUnneeded();
      const lost = this.#damaged.list();
      const found = lost.filter(({ isTold }) => !isTold);
      if (found.length === 0) return;
      for (const damaged of found) this.#damaged.put({ ...damaged, isTold: true });
      this.#tell(lost);
      this.#makeAnew(new Set(found.map(({ id }) => id)));
    });
  }

  /** Pages also ask for what is gone since nobody needs it, such as the slice before the last. */
  #forgetUnneeded(): void {
    const gone = this.#damaged.list().filter(({ path, isTold }) => !path && !isTold);
    const hashes = new Set(gone.map(({ id }) => id));
    const needed = new Set([
      ...this.#partsWith(hashes).flatMap(({ revisions }) => revisions.flatMap(this.#filesOf)),
      ...this.#bedsWith(hashes).flatMap(filesOfBed),
    ]);
    for (const id of hashes) if (!needed.has(id)) this.#damaged.delete(id);
  }

  #tell(lost: readonly Damaged[]): void {
    const hashes = new Set(lost.map(({ id }) => id));
    const parts = this.#partsWith(hashes).map(({ entry }) => entry.name);
    const beds = this.#bedsWith(hashes).map(({ title }) => title);
    const concerned = [listed("Parts", parts), listed("Beds", beds)].filter(Boolean).join(" ");
    const folders = new Set(lost.flatMap(({ path }) => (path ? dirname(path) : [])));
    const kept = folders.size ? ` What was damaged is kept in ${[...folders].join(" and ")}.` : "";
    notify(this.#quarn, {
      id: NOTICE,
      title: "Some of quarn's files are damaged or gone",
      body: `${concerned || "No part and no bed needs them."}\nquarn makes them anew where it can. A part that cannot be read after that has to be brought in again.${kept}`,
      urgent: true,
    });
  }

  #makeAnew(hashes: Set<string>): void {
    for (const { entry, revisions } of this.#partsWith(hashes))
      for (const revision of revisions)
        if (derivedOf(revision).some((hash) => hashes.has(hash)))
          readAgain(this.#quarn, entry.id, revision);
    for (const bed of this.#bedsWith(hashes))
      if (bed.sliceState === SliceState.READY && filesOfSlice(bed).some((hash) => hashes.has(hash)))
        this.#sliceAgain(bed);
  }

  /** The parts that need one of these files, and for which revisions. */
  #partsWith(hashes: Set<string>): { entry: Entry; revisions: Revision[] }[] {
    const library = libraryOf(this.#quarn);
    const needs = (revision: Revision) => this.#filesOf(revision).some((hash) => hashes.has(hash));
    return this.#quarn.entries
      .list()
      .map((entry) => ({ entry, revisions: library.revisions(entry.id).filter(needs) }))
      .filter(({ revisions }) => revisions.length > 0);
  }

  readonly #filesOf = (revision: Revision): string[] => [
    ...derivedOf(revision),
    libraryOf(this.#quarn).source(revision.id)?.sha256 ?? "",
  ];

  #bedsWith(hashes: Set<string>): Bed[] {
    const needs = (bed: Bed) => filesOfBed(bed).some((hash) => hashes.has(hash));
    return this.#quarn.beds.list().filter(needs);
  }

  #sliceAgain(bed: Bed): void {
    const outdated = { ...bed };
    outdate(outdated);
    this.#quarn.beds.put(outdated);
  }
}

export const damagedFilesOf = once((quarn) => new DamagedFiles(quarn));
