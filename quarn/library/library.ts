/*
 * Keeps every part's revisions, and the files they were read from, in record tables beside the
 * server's table of entries. New parts and new shapes pass through `#put`, which numbers a
 * revision and sets it in front of the older ones, while `amend` replaces one where it stands.
 * Both end in `#keep`, which writes list and entry in one change, so that `latest` and
 * `revisionCount` agree with the list. Numbering and `latest` rely on the newest standing first.
 */
import { randomUUID } from "node:crypto";
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import {
  DeriveState,
  type Entry,
  EntrySchema,
  type FileRef,
  type GetEntryResponse,
  GetEntryResponseSchema,
  type Revision,
  RevisionSchema,
} from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { found } from "../refusals";
import { messages, plain, type Table } from "../table";

/** The file a revision was read from. */
type Source = { id: string; entryId: string; sha256: string; name: string };

/** Twelve hexadecimal digits. */
export const newId = () => randomUUID().slice(-12);

/** The library's parts with all their revisions; the newest also stands in the part itself. */
class Library {
  readonly #quarn: Quarn;
  readonly #revisions: Table<GetEntryResponse>;
  readonly #sources: Table<Source>;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#revisions = quarn.records.table(
      "revisions",
      messages(GetEntryResponseSchema, ({ entry }) => entry?.id ?? ""),
    );
    this.#sources = quarn.records.table("revision files", plain());
  }

  /**
   * Refuses an unknown id, whereas `revisions` answers one with an empty list.
   */
  entry(id: string): Entry {
    return found(this.#quarn.entries.get(id), "the part");
  }

  /** Newest first. */
  revisions(entryId: string): Revision[] {
    return this.#revisions.get(entryId)?.revisions ?? [];
  }

  revision(entryId: string, revisionId: string): Revision | undefined {
    return this.revisions(entryId).find(({ id }) => id === revisionId);
  }

  /**
   * Where several revisions have the shape, the newest is found, as the list starts with it.
   */
  withShape(entryId: string, previewSha256: string): Revision | undefined {
    return this.revisions(entryId).find((revision) => revision.previewSha256 === previewSha256);
  }

  source(revisionId: string): Source | undefined {
    return this.#sources.get(revisionId);
  }

  /** The part that was brought in from this very file, or from an earlier state of it. */
  fromFile({ sha256, name, path, device }: FileRef): Entry | undefined {
    const place = placeOf(device, path);
    const parts = this.#quarn.entries.list();
    // `placeOf` gives no slash only for an empty path. Without this test, such a file would match
    // any part that has no path either.
    const same = place.includes("/") ? parts.find((entry) => entry.path === place) : undefined;
    if (same) return same;
    // Hash and name must both agree, so equal contents under another name are not taken for this
    // part.
    const source = this.#sources.list().find((it) => it.sha256 === sha256 && it.name === name);
    return source && this.#quarn.entries.get(source.entryId);
  }

  /**
   * Version and workspace are not compared: the same part from another state of its document is
   * the same entry. Each configuration is an entry of its own.
   */
  fromOnshape(documentId: string, elementId: string, partId: string, configuration = "") {
    return this.#quarn.entries
      .list()
      .find(
        ({ onshape: it }) =>
          it?.documentId === documentId &&
          it.elementId === elementId &&
          it.partId === partId &&
          it.configuration === configuration,
      );
  }

  add(entry: MessageInitShape<typeof EntrySchema>, revision: NewRevision): Entry {
    const id = newId();
    const createdAt = BigInt(this.#quarn.clock.now());
    // `entry` is spread last, so a caller may set its own `createdAt`, as seeding does for parts
    // of the past.
    return this.#put(create(EntrySchema, { id, createdAt, ...entry }), revision);
  }

  /** A new newest revision, unless the newest has the same shape already. */
  revise(entryId: string, revision: NewRevision): { created: boolean; entry: Entry } {
    const entry = this.entry(entryId);
    // Compares with the newest only: shapes A, B, A give three revisions, not two.
    const same = entry.latest?.previewSha256 === revision.previewSha256;
    return { created: !same, entry: same ? entry : this.#put(entry, revision) };
  }

  /** Changes a revision in its place. */
  amend(entryId: string, revisionId: string, change: Partial<Revision>): void {
    // An id that is not in the list changes nothing. Amending the newest also renews the entry's
    // `latest`, through `#keep`.
    const revisions = this.revisions(entryId).map((revision) =>
      revision.id === revisionId ? { ...revision, ...change } : revision,
    );
    this.#keep(this.entry(entryId), revisions);
  }

  /**
   * Id and number are set after `init`, so a whole revision may be handed in as a pattern without
   * its identity being copied.
   */
  #put(entry: Entry, { file, ...init }: NewRevision): Entry {
    const older = this.revisions(entry.id);
    const revision = create(RevisionSchema, {
      createdAt: BigInt(this.#quarn.clock.now()),
      deriveState: DeriveState.DONE,
      // That of an STL file, where the part came in none.
      size: BigInt(84 + 50 * (init.mesh?.triangles ?? 0)),
      ...init,
      id: newId(),
      number: (older[0]?.number ?? 0) + 1,
    });
    if (file) this.#sources.put({ id: revision.id, entryId: entry.id, ...file });
    return this.#keep(entry, [revision, ...older]);
  }

  #keep(entry: Entry, revisions: Revision[]): Entry {
    return this.#quarn.change(() => {
      const all = create(GetEntryResponseSchema, { entry: { id: entry.id }, revisions });
      this.#revisions.put(all);
      return this.#quarn.entries.put({
        ...entry,
        latest: revisions[0],
        revisionCount: revisions.length,
      });
    });
  }
}

type NewRevision = MessageInitShape<typeof RevisionSchema> & {
  file?: { sha256: string; name: string };
};

export const libraryOf = once((quarn) => new Library(quarn));

/** Where a file lay: the computer's name, then a path that begins with "/". */
export function placeOf(device: string, path: string): string {
  // An empty path stays empty, without the device. `C:\Models\Foot.stl` on "desk" becomes
  // `desk/C:/Models/Foot.stl`.
  if (!path) return "";
  const slashed = path.replaceAll("\\", "/");
  return device + (slashed.startsWith("/") ? slashed : `/${slashed}`);
}
