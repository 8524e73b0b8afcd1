import { setImmediate } from "node:timers/promises";
import { create, fromBinary, type MessageInitShape, toBinary } from "@bufbuild/protobuf";
import { Code, ConnectError } from "@connectrpc/connect";
import {
  type Bed,
  type BedItem,
  BedSchema,
  BedState,
  BedsMovedSchema,
  type BedVersion,
  BedVersionSchema,
  FolderSchema,
  ListBedsResponseSchema,
  type SetState,
  Size3Schema,
  SliceState,
} from "../../protocol";
import { LOOKS, unusedFilesOf } from "../keeping/unused-files";
import { libraryOf, newId } from "../library/library";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { found, invalid, refusal } from "../refusals";
import { plain, type Table } from "../table";
import { UNDER_WAY } from "./bed-states";
import { followNames, unnamedFolders } from "./folder-names";
import { defaultsOf, outdate, plateOf, type Room, roomsOf } from "./plates";
import { titleOf } from "./titles";
import { uidsOf } from "./uids";
import { whatChanged } from "./what-changed";

/** What is said of a change in a set's history. */
type Said = {
  what: string;
  by?: string;
  restored?: number;
  /** The beds, and the parts on others, that came from elsewhere. */
  arrived?: string[];
};

type Version = Required<Omit<Said, "arrived">> &
  Pick<Said, "arrived"> & { number: number; at: number };
type SetRecord = {
  id: string;
  version: number;
  versions: Version[];
  /** The look at the files that first found no bed in it. */
  emptySince?: number;
};

const VERSIONS_KEPT = 50;

/** What a page that saves a bed decides of it. All else is the server's own, whatever the page has there. */
const DECIDED_BY_PAGES = [
  "id",
  "groupId",
  "folderId",
  "name",
  "items",
  "settings",
  "target",
  // What a newer page has and this quarn does not know.
  "$unknown",
] as const;

type ServersOwn = {
  [K in Exclude<keyof Bed, "$typeName" | (typeof DECIDED_BY_PAGES)[number]>]: Bed[K];
};

/**
 * Beds belong to sets: those of a folder together, one at the top by itself. Whatever a person or a
 * program changes makes a new version of the whole set; what quarn works out itself does not.
 */
class Sets {
  readonly #quarn: Quarn;
  readonly #sets: Table<SetRecord>;
  readonly #contents: Table<{ id: string; beds: string }>;
  #lastMade = 0;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#sets = quarn.records.table("bed sets", plain());
    this.#contents = quarn.records.tableOnDisk("bed versions", plain());
    unusedFilesOf(quarn).tidyFirst((no) => this.#forgetDeleted(no));
  }

  /** Oldest first. */
  bedsOf(groupId: string): Bed[] {
    return this.#quarn.beds
      .by("groupId", groupId)
      .sort((a, b) => Number(a.createdAt - b.createdAt));
  }

  versionOf(groupId: string): number {
    return Math.max(
      this.#sets.get(groupId)?.version ?? 0,
      ...this.bedsOf(groupId).map(({ version }) => version),
    );
  }

  /** Newest first; there is no going back to one without any bed. */
  versions(groupId: string): BedVersion[] {
    return (this.#sets.get(groupId)?.versions ?? [])
      .filter(({ number }) => this.#contents.has(`${groupId} ${number}`))
      .map((version) => create(BedVersionSchema, { ...version, at: BigInt(version.at) }))
      .reverse();
  }

  /** Saves what a page has: every set of it, or none. */
  save(states: readonly SetState[], said: Said): Bed[] {
    const groups = new Set(states.map(({ groupId }) => groupId));
    const sent = states.flatMap(({ beds }) => beds);
    if (groups.size < states.length) throw invalid("A set was sent twice");
    if (new Set(sent.map(({ id }) => id)).size < sent.length) throw invalid("A bed was sent twice");
    if (groups.has("") || sent.some(({ id }) => !id))
      throw invalid("Something was sent without id");
    for (const { groupId, version } of states) this.#checkVersion(groupId, version);
    const settled = uidsOf(this.#quarn).settle(
      this.#stillHere(sent, groups),
      ({ groupId }) => !groups.has(groupId),
    );
    const arrived = this.#carried(states);
    return this.#quarn.change(() =>
      states.flatMap(({ groupId, beds }) => {
        const ids = new Set(beds.map(({ id }) => id));
        return this.#saveSet(
          groupId,
          settled.filter(({ id }) => ids.has(id)),
          { ...said, arrived },
        );
      }),
    );
  }

  /** The beds that are sent without parts that others have carried to another set: a part lies on one bed. */
  #stillHere(sent: readonly Bed[], groups: ReadonlySet<string>): readonly Bed[] {
    const known = new Set([...groups].flatMap((groupId) => idsOn(this.bedsOf(groupId))));
    if (sent.every(({ items }) => items.every(({ id }) => known.has(id)))) return sent;
    const others = this.#quarn.beds.list().filter(({ groupId }) => !groups.has(groupId));
    const gone = new Set(idsOn(others));
    return sent.map((bed) => ({ ...bed, items: bed.items.filter(({ id }) => !gone.has(id)) }));
  }

  /** The parts that go from one of these sets to another. */
  #carried(states: readonly SetState[]): string[] {
    if (states.length < 2) return [];
    const before = states.flatMap(({ groupId }) => this.bedsOf(groupId));
    const sets = new Map(before.flatMap((bed) => bed.items.map(({ id }) => [id, bed.groupId])));
    return states.flatMap(({ groupId, beds }) =>
      beds
        .flatMap(({ items }) => items.map(({ id }) => id))
        .filter((id) => sets.has(id) && sets.get(id) !== groupId),
    );
  }

  /** Changes beds of these sets; each set gets a new version. */
  change<R>(groupIds: Iterable<string>, said: Said, work: () => R): R {
    return this.#quarn.change(() => {
      const groups = [...new Set(groupIds)];
      for (const groupId of groups) this.#remember(groupId);
      const result = work();
      for (const groupId of groups) this.#advance(groupId, said);
      return result;
    });
  }

  /** Makes new beds and puts them where they belong. */
  add(inits: readonly MessageInitShape<typeof BedSchema>[], said: Said): Bed[] {
    const made = inits.map((init) => {
      const bed = create(BedSchema, { ...init, id: newId() });
      bed.groupId = bed.folderId || bed.id;
      return bed;
    });
    const groups = made.map(({ groupId }) => groupId);
    this.change(groups, said, () => {
      for (const bed of uidsOf(this.#quarn).settle(made, () => true))
        this.#quarn.beds.put(this.#merged(bed, undefined));
    });
    return this.#asKept(made);
  }

  /** Goes back to a version, though not from a newer one than is given. */
  restore(groupId: string, number: number, by: string, from = 0): Bed[] {
    if (from > 0) this.#checkVersion(groupId, from);
    const kept = found(this.#contents.get(`${groupId} ${number}`), `version ${number}`);
    const { beds } = fromBinary(ListBedsResponseSchema, Buffer.from(kept.beds, "base64"));
    // What has come from elsewhere since stays: beds, and parts on whatever bed they lie.
    const since = this.#sets.get(groupId)?.versions.filter((version) => version.number > number);
    const arrived = new Set(since?.flatMap((version) => version.arrived ?? []));
    for (const id of idsOn(beds)) arrived.delete(id);
    const guests = this.bedsOf(groupId).flatMap((bed) => {
      if (arrived.has(bed.id)) return bed;
      const items = bed.items.filter(({ id }) => arrived.has(id));
      return items.length > 0 ? { ...bed, items } : [];
    });
    // Nor do beds and parts come back that have gone there, or onto such a bed.
    const elsewhere = this.#quarn.beds.list().filter((bed) => bed.groupId !== groupId);
    const partsOfGuests = guests.flatMap(({ items }) => items.map(({ id }) => id));
    const gone = new Set([...idsOn(elsewhere), ...partsOfGuests]);
    const isHere = ({ id }: { id: string }) => !gone.has(id);
    const here = beds.filter(isHere).map((bed) => {
      const { items = [] } = guests.find(({ id }) => id === bed.id) ?? {};
      return { ...bed, items: [...bed.items.filter(isHere), ...items] };
    });
    const all = [...here, ...guests.filter(({ id }) => !here.some((bed) => bed.id === id))];
    const state = { groupId, version: this.versionOf(groupId), beds: all } as SetState;
    return this.save([state], { what: "", by, restored: number });
  }

  /** A bed as it is to be kept: `sent` with all that is the server's own. */
  #merged(sent: Bed, was: Bed | undefined): Bed {
    const quarn = this.#quarn;
    const now = BigInt(quarn.clock.now());
    const bed: Bed = was
      ? { ...was, ...pick(sent, ...DECIDED_BY_PAGES) }
      : { ...sent, ...this.#begun(sent, now) };
    bed.settings ??= create(BedSchema, { settings: USUAL_SETTINGS }).settings;
    bed.target ??= create(BedSchema, { target: { any: true } }).target;
    bed.items = bed.items.map((item) => this.#completed(item));
    bed.title = bed.name || titleOf(bed.items);
    bed.defaults = defaultsOf(quarn, bed);
    const rooms = roomsOf(quarn, bed);
    const isMeantAlike = !was || modelsIn(roomsOf(quarn, was)) === modelsIn(rooms);
    if (!isMeantAlike) bed.plate = undefined;
    bed.plate = plateOf(quarn, bed, rooms);
    if (was && Buffer.compare(toBinary(BedSchema, was), toBinary(BedSchema, bed)) === 0) return was;
    bed.updatedAt = now;
    if (!was || sliceKey(quarn, was) !== sliceKey(quarn, bed)) outdate(bed);
    return bed;
  }

  /** What is the server's own of a bed that is made, or brought back by who still had it. */
  #begun(sent: Bed, now: bigint): ServersOwn {
    const slice = this.#quarn.slices.get(sent.sliceId);
    return {
      state: BedState.HELD,
      stale: true,
      sliceState: SliceState.UNSPECIFIED,
      sliceId: slice ? sent.sliceId : "",
      sliceError: "",
      summary: slice?.summary,
      variants: [],
      tags: sent.tags,
      note: sent.note,
      addedBy: sent.addedBy,
      queued: 0,
      printed: 0,
      printingEarlier: false,
      printingVersion: 0,
      // A bed that is brought back takes its old place.
      createdAt: sent.createdAt || this.#nextTime(),
      updatedAt: now,
      version: 0,
      plate: sent.plate,
      // These follow from the others.
      title: "",
      defaults: undefined,
    };
  }

  #checkVersion(groupId: string, version: number): void {
    const beds = this.bedsOf(groupId);
    // Whoever emptied a set may fill it again; for others what they had is gone.
    const isNew = beds.length === 0 && version === 0;
    if (isNew || this.versionOf(groupId) === version) return;
    const name = this.#quarn.folders.get(groupId)?.name ?? beds[0]?.title ?? "The bed";
    throw refusal(`${name} has changed since it was read`, Code.Aborted);
  }

  /** Puts these beds in the place of the set's. */
  #saveSet(groupId: string, sent: readonly Bed[], said: Said): Bed[] {
    const { beds } = this.#quarn;
    const folderId = this.#folderFor(groupId, sent);
    const place = { folderId, groupId: folderId || groupId };
    const now = sent.map((bed) => this.#merged({ ...bed, ...place }, beds.get(bed.id)));
    const ids = new Set(sent.map(({ id }) => id));
    const before = this.bedsOf(groupId);
    const gone = before.filter(({ id }) => !ids.has(id));
    const changed = now.filter((bed) => beds.get(bed.id) !== bed);
    if (gone.length + changed.length === 0) return now;
    this.#remember(groupId);
    if (place.groupId !== groupId) this.#handOver(groupId, place.groupId);
    for (const bed of gone) this.#remove(bed);
    for (const bed of changed) beds.put(bed);
    followNames(this.#quarn, folderId, { before, after: now });
    const what = said.what || (said.restored ? "" : whatChanged(before, now));
    this.#advance(place.groupId, { ...said, what });
    return this.#asKept(now);
  }

  /** The folder that the beds of a set are in; one is made for a second bed at the top. */
  #folderFor(groupId: string, sent: readonly Bed[]): string {
    const { beds, folders, clock } = this.#quarn;
    const isFolder = folders.has(groupId);
    // A set at the top goes by its bed's id, also once that bed has left it.
    const namesake = beds.get(groupId);
    if (namesake && namesake.groupId !== groupId && this.bedsOf(groupId).length === 0)
      throw moved(`${namesake.title} is in another folder now`);
    for (const { id, title, folderId } of sent) {
      if ((beds.get(id)?.groupId ?? groupId) !== groupId)
        throw moved(`${title} is in another folder now`);
      if (folderId && !isFolder) throw moved("That folder is no longer there");
    }
    if (isFolder) return groupId;
    if (sent.length < 2) return "";
    const at = BigInt(clock.now());
    // Each part once: how many there are of it changes with every plate.
    const parts = new Map(sent.flatMap(({ items }) => items).map((item) => [item.name, item]));
    const name = sent[0]?.name || titleOf([...parts.values()]);
    const folder = { id: newId(), name, createdAt: at, updatedAt: at };
    unnamedFolders(this.#quarn).put({ id: folder.id });
    return folders.put(create(FolderSchema, folder)).id;
  }

  #asKept = (beds: readonly Bed[]) =>
    beds.map(({ id }) => found(this.#quarn.beds.get(id), "the bed"));

  #remove(bed: Bed): void {
    const { jobs, beds } = this.#quarn;
    if (jobs.by("bedId", bed.id).some(({ state }) => UNDER_WAY.has(state)))
      throw refusal(`${bed.title} is printing: delete it once its print has ended`);
    beds.delete(bed.id);
  }

  #completed(item: BedItem): BedItem {
    if (item.revisionNumber && item.mesh && item.previewSha256) return item;
    const library = libraryOf(this.#quarn);
    const revision = item.revisionId
      ? library.revision(item.entryId, item.revisionId)
      : library.revisions(item.entryId)[0];
    if (!revision) return item;
    const { mesh } = revision;
    return {
      ...item,
      revisionId: revision.id,
      revisionNumber: revision.number,
      onshape: item.onshape ?? revision.onshape,
      mesh: mesh && create(Size3Schema, { x: mesh.x, y: mesh.y, z: mesh.z }),
      previewSha256: item.previewSha256 || revision.previewSha256,
      thumbnailSha256: item.thumbnailSha256 || revision.thumbnailSha256,
      registration: item.registration ?? revision.registration,
    };
  }

  /** Rising, also within one millisecond, since beds are ordered by it. */
  #nextTime(): bigint {
    this.#lastMade = Math.max(this.#quarn.clock.now(), this.#lastMade + 1);
    return BigInt(this.#lastMade);
  }

  /** Keeps what the set holds now, so that it can come back. */
  #remember(groupId: string): void {
    // Their slices never come back with them, and would keep large files for nothing.
    const beds = this.bedsOf(groupId).map((bed) => ({ ...bed, summary: undefined, variants: [] }));
    const id = `${groupId} ${this.versionOf(groupId)}`;
    if (beds.length === 0 || this.#contents.has(id)) return;
    const bytes = toBinary(ListBedsResponseSchema, create(ListBedsResponseSchema, { beds }));
    this.#contents.put({ id, beds: Buffer.from(bytes).toString("base64") });
  }

  /** A bed that becomes a set of several keeps its history. */
  #handOver(from: string, to: string): void {
    const record = this.#sets.get(from);
    if (!record) return;
    this.#sets.put({ ...record, id: to });
    // Whoever still has the bed as a set by itself has to read it again.
    this.#sets.put({ ...record, version: record.version + 1 });
    for (const { number } of record.versions) {
      const kept = this.#contents.get(`${from} ${number}`);
      if (kept) this.#contents.put({ ...kept, id: `${to} ${number}` });
    }
  }

  /**
   * Only a page that was open when the last bed of a set was deleted can bring that back, or a version
   * of it. These stay for as long as their files do.
   */
  async #forgetDeleted(no: number): Promise<void> {
    const groups = new Set(Array.from(this.#quarn.beds.each("groupId"), ([, groupId]) => groupId));
    for (const id of [...this.#sets.rows.keys()].filter((id) => !groups.has(id))) {
      await setImmediate();
      const record = this.#sets.get(id);
      if (this.#quarn.isClosed || !record?.versions.length || this.bedsOf(id).length > 0) continue;
      const { emptySince = no, versions } = record;
      this.#quarn.change(() => {
        if (no - emptySince < LOOKS) {
          this.#sets.put({ ...record, emptySince });
          return;
        }
        for (const { number } of versions) this.#contents.delete(`${id} ${number}`);
        this.#sets.put({ ...record, versions: [] });
      });
    }
  }

  #advance(groupId: string, { what, by = "", restored = 0, arrived }: Said): void {
    const record = this.#sets.get(groupId);
    const version = this.versionOf(groupId) + 1;
    const beds = this.bedsOf(groupId);
    for (const bed of beds) this.#quarn.beds.put({ ...bed, version });
    const at = this.#quarn.clock.now();
    // It is said to the sets that they left as well.
    const ids = new Set(arrived?.length ? idsOn(beds) : []);
    const here = arrived?.filter((id) => ids.has(id));
    const made = { number: version, what, at, by, restored, arrived: here };
    const first = { number: version - 1, what: "made the bed", at, by: "", restored: 0 };
    const before =
      record?.versions ?? (this.#contents.has(`${groupId} ${first.number}`) ? [first] : []);
    const versions = [...before, made];
    for (const { number } of versions.slice(0, -VERSIONS_KEPT))
      this.#contents.delete(`${groupId} ${number}`);
    this.#sets.put({ id: groupId, version, versions: versions.slice(-VERSIONS_KEPT) });
    this.#remember(groupId);
  }
}

export const setsOf = once((quarn) => new Sets(quarn));

/** Of beds, and of all parts on them. */
const idsOn = (beds: readonly Bed[]) =>
  beds.flatMap(({ id, items }) => [id, ...items.map((item) => item.id)]);

/** Whoever saves has to read where the beds are now. */
const moved = (message: string) =>
  new ConnectError(message, Code.Aborted, undefined, [{ desc: BedsMovedSchema, value: {} }]);

const USUAL_SETTINGS = {
  nozzle: 0.4,
  process: "0.20mm Standard",
  filament: "Bambu PLA Basic",
} as const;

function pick<T, K extends keyof T>(from: T, ...keys: K[]): Pick<T, K> {
  return Object.fromEntries(keys.map((key) => [key, from[key]])) as Pick<T, K>;
}

const modelsIn = (rooms: readonly Room[]) => rooms.map(({ model }) => model).join();

/** All that a slice depends on. */
function sliceKey(quarn: Quarn, { settings, target, items }: Bed): string {
  const rooms = JSON.stringify(roomsOf(quarn, { settings, target }));
  const what = create(BedSchema);
  what.settings = settings && { ...settings, partGap: 0 };
  what.items = items.map((item) => ({ ...item, thumbnailSha256: "", registration: undefined }));
  return `${rooms} ${Buffer.from(toBinary(BedSchema, what)).toString("base64")}`;
}
