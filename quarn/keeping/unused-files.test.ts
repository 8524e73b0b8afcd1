/*
 * Runs whole quarns on folders of their own and checks which files of their blobs stay and which
 * go when `look()` is called again and again. `open` starts a quarn and gives helpers bound to it,
 * so a restart is `close()` followed by `open` on the same folder. The tests count looks instead
 * of waiting for hours: what was only derived may go after two, other files only after more than
 * LOOKS in which nobody needed them. Further tests share one folder of files between two copies of
 * the data, and the last one mixes random deeds and compares what can be asked for with what is
 * there.
 */
import { cpSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { create } from "@bufbuild/protobuf";
import { ConnectError } from "@connectrpc/connect";
import { expect, test, vi } from "vitest";
import {
  type Bed,
  type BedItem,
  BedItemSchema,
  BedSchema,
  BedService,
  HistoryService,
  JobFrameSchema,
  JobSchema,
  JobState,
  LibraryService,
  NewPartSchema,
  NotificationSchema,
  SetStateSchema,
  SliceState,
} from "../../protocol";
import { libraryOf } from "../library/library";
import { polygon, raised } from "../mesh/shapes";
import { writeStl } from "../mesh/stl";
import { filesOf } from "../queue/prints-kept";
import { dice } from "../queue/seed";
import { filesIn } from "../settings/file-folders";
import { storageOf } from "../settings/storage";
import { testFolder, testQuarn } from "../test-quarn";
import { LOOKS, unusedFilesOf } from "./unused-files";

/**
 * Another height gives another mesh and so another hash, which is how the tests get files that are
 * not shared.
 */
const block = (height: number) =>
  writeStl(
    raised(
      polygon([
        [0, 0],
        [20, 0],
        [20, 20],
        [0, 20],
      ]),
      height,
    ),
  );

async function open(folder?: string) {
  const { quarn, client, ...rest } = await testQuarn({ folder });
  quarn.clock.speed = 1e6;
  const beds = client(BedService);
  const library = client(LibraryService);
  // The bytes go to the blobs first, as the part names its file only by hash.
  const bring = async (height: number) => {
    const sha256 = await quarn.blobs.put(block(height));
    const value = { name: `Block ${height}.stl`, sha256 };
    const part = create(NewPartSchema, { source: { case: "file", value } });
    return (await library.bringParts({ parts: [part] })).parts[0];
  };
  /** A page saves these items as what the bed holds; none means that it deletes the bed. */
  const save = (bed: Bed, items?: BedItem[]) => {
    // Group and version come from the bed as it is now, so an older `bed` can be saved over a
    // newer one. A bed that is gone is saved under its old group with version 0, which is how a
    // deleted one comes back.
    const { groupId, version } = quarn.beds.get(bed.id) ?? { ...bed, version: 0 };
    const now = items ? [create(BedSchema, { ...bed, items })] : [];
    return beds.saveSets({ sets: [create(SetStateSchema, { groupId, version, beds: now })] });
  };
  const sliced = () =>
    vi.waitFor(() => {
      // An empty bed has nothing to slice, and a slice that failed has also come to its end.
      const isDone = ({ items, sliceState, sliceError }: Bed) =>
        items.length === 0 || sliceState === SliceState.READY || sliceError;
      // The last test may close a quarn while a look still waits here, and no slice would end
      // after that.
      expect(quarn.isClosed || quarn.beds.list().every(isDone)).toBe(true);
    });
  /** Looks lie hours apart, in which slices come to their end. */
  const look = async (times: number) => {
    for (let i = 0; i < times; i++) {
      await sliced();
      await unusedFilesOf(quarn).look();
    }
  };
  const move = async (folder: string) => {
    // The move goes on after this returns, so it is over only once the storage names no folder as
    // pending.
    storageOf(quarn).moveTo(folder);
    await vi.waitFor(() => expect(quarn.storage.value).toMatchObject({ to: "", others: [] }));
  };
  // The folder is asked for at each call, so after a move this lists the new one. It reads the
  // disk and leaves `blobs.has` alone, which would count as a use.
  const files = () => filesIn(quarn.blobs.folder);
  return { quarn, client, beds, library, bring, save, sliced, look, move, files, ...rest };
}

test("what the slices before left goes soon, also after a restart, and its bed can still go back", async () => {
  const first = await open();
  const part = await first.bring(20);
  const item = create(BedItemSchema, { entryId: part?.entry?.id, name: "Block" });
  const others = first.files().length;
  const { bed: made } = await first.beds.createBed({});
  const id = made?.id ?? "";
  const bedNow = () => first.quarn.beds.get(id) as Bed;
  // Five saves with one to five copies give five different slices, and waiting for each lets it
  // leave its files before the next replaces it.
  for (let copies = 1; copies < 6; copies++) {
    await first.save(
      bedNow(),
      Array.from({ length: copies }, (_, i) => ({ ...item, id: `${i}` })),
    );
    await first.sliced();
  }
  // The first look takes nothing yet: 5 * 2 + 1 = 11 files are there beyond the earlier ones. The
  // second, after the restart, leaves 2 + 1 = 3, so what the first look noted must outlast the
  // restart.
  await first.look(1);
  // A mesh and a picture each, and the drawing of no supports that they share.
  expect(first.files()).toHaveLength(others + 5 * 2 + 1);
  first.close();

  const again = await open(first.folder);
  await again.look(1);
  // Those of the last slice stay.
  expect(again.files()).toHaveLength(others + 2 + 1);
  const groupId = bedNow().groupId;
  // The files of earlier slices are gone by now, so going back must be accepted without them and
  // lead to a new slice.
  await again.beds.restoreBedVersion({ groupId, number: 2 });
  await again.sliced();
});

test("of a file that was only looked at, what was made to show it goes soon", async () => {
  const { quarn, library, look, files } = await open();
  // The added bytes give the file a hash other than that of the bare block. It must differ from
  // its preview, since one is expected to go and the other to stay.
  const bytes = Buffer.concat([block(20), Buffer.from("as its maker left it")]);
  const sha256 = await quarn.blobs.put(bytes);
  const { previewSha256 } = await library.previewFile({ file: { name: "Block.stl", sha256 } });
  expect(files()).toContain(previewSha256);
  await look(2);
  expect(files()).not.toContain(previewSha256);
  // The page may still put it on a bed.
  expect(files()).toContain(sha256);
});

test.each([
  ["lost", rmSync],
  ["cut off", (path: string) => truncateSync(path, 1000)],
])(
  "a file stays as long as anybody may come back to it, and when the records are %s",
  async (_, harm) => {
    const first = await open();
    const { quarn, look } = first;
    const sha256 = await quarn.blobs.put(Buffer.from("a picture"));
    const isThere = ({ files }: typeof first) => files().includes(sha256);
    await look(LOOKS);
    // Asking for the file starts its count anew; otherwise the next LOOKS looks would take it.
    expect(quarn.blobs.has(sha256)).toBe(true);
    await look(LOOKS);
    // A record names it, if only between two looks.
    quarn.notifications.put(create(NotificationSchema, { id: "a", pictureSha256: [sha256] }));
    // It is deleted before the next look, so no look ever finds a record that names the file.
    quarn.notifications.delete("a");
    await look(LOOKS);
    expect(isThere(first)).toBe(true);
    first.close();
    harm(join(first.folder, "records"));

    const anew = await open(first.folder);
    await anew.look(LOOKS + 1);
    expect(isThere(anew)).toBe(true);
    // A file that came after the damage does go, which shows that the looks still work and only
    // spare what the lost records may have named.
    const later = await anew.quarn.blobs.put(Buffer.from("another picture"));
    await anew.look(LOOKS + 1);
    expect(anew.files()).not.toContain(later);
  },
);

test("a deleted bed can come back for as long as its files are there, and then leaves nothing", async () => {
  const { quarn, beds, save, look } = await open();
  const { bed } = await beds.createBed({});
  const { groupId = "" } = bed ?? {};
  await save(bed as Bed);
  const versions = async () => (await beds.listBedVersions({ groupId })).versions.length;
  await look(LOOKS);
  expect(await versions()).toBeGreaterThan(0);
  await look(1);
  // The records themselves are searched too, as an empty answer alone would not show that nothing
  // is left in them.
  const left = [...quarn.records.everything()].filter(({ table }) => table === "bed versions");
  expect([await versions(), left]).toEqual([0, []]);
});

test("where a copy of the data keeps its files too, none of them go", async () => {
  const first = await open();
  await first.move(testFolder());
  first.close();
  const folder = testFolder();
  // The copied records name the same chosen folder, so both quarns now use one set of files.
  cpSync(first.folder, folder, { recursive: true });

  const copy = await open(folder);
  // Only the copy's records know of this part, so the other quarn would find its files unused.
  await copy.bring(20);
  const files = copy.files();
  const old = await open(first.folder);
  await old.look(LOOKS + 1);
  await copy.look(LOOKS + 1);
  await copy.move("");
  expect([old.files(), copy.files()]).toEqual([files, files]);
});

test("who leaves a folder for another takes no files from a copy of the data made meanwhile, nor that from it", async () => {
  // Each side leaves once. The block of height 10 is known only to the copy, yet it must stay in
  // the shared folder whichever of them goes.
  for (const isCopy of [false, true]) {
    const first = await open();
    await first.bring(20);
    await first.move(testFolder());
    const folder = testFolder();
    cpSync(first.folder, folder, { recursive: true });
    const copy = await open(folder);
    await copy.bring(10);
    const files = copy.files();
    const [leaving, staying] = isCopy ? [copy, first] : [first, copy];
    await leaving.move("");
    expect(staying.files()).toEqual(files);
  }
});

test("what nobody needs goes from a chosen folder, also once earlier records are put back", async () => {
  const first = await open();
  await first.move(testFolder());
  await first.look(1);
  const records = join(first.folder, "records");
  const earlier = readFileSync(records);
  await first.look(2);
  first.close();
  // The records go back by two looks, but in the same data folder. Unlike with a copy, unused
  // files must still go afterwards.
  writeFileSync(records, earlier);
  const again = await open(first.folder);
  const sha256 = await again.quarn.blobs.put(Buffer.from("a picture"));
  await again.look(LOOKS + 1);
  expect(again.files()).not.toContain(sha256);
});

/** Another number is another run. */
const SEED = 1;
const STEPS = 120;

test("whatever people do, no file goes that can still be asked for", async () => {
  const roll = dice(SEED);
  // Gives undefined for an empty list, so the deeds check what they drew.
  const one = <T>(list: readonly T[]) => list[Math.floor(roll() * list.length)];
  let at = await open();
  let looks = 0;
  /** What pages took off their beds or copied, and may put back. */
  const held: { bed: Bed; until: number }[] = [];
  const aBed = () => one(at.quarn.beds.list());
  // Kept as the bed was before the change. It may be put back only while fewer than LOOKS - 5
  // looks have been counted, so well before its files may go.
  const hold = (bed: Bed) => held.push({ bed, until: looks + LOOKS - 5 });

  // Collects kinds of files rather than hashes, so a failure tells what went missing, each kind
  // once.
  const missing = new Set<string>();
  const check = async () => {
    const there = new Set(at.files());
    const need = (what: string, ...hashes: (string | undefined)[]) => {
      // Empty hashes are skipped: a part or slice may have no such file.
      for (const hash of hashes) if (hash && !there.has(hash)) missing.add(what);
    };
    for (const { items, summary } of (await at.beds.listBeds({})).beds) {
      need("a slice of a bed", summary?.meshSha256, summary?.thumbnailSha256);
      for (const { previewSha256, thumbnailSha256, volumes } of items) {
        need("a part on a bed", previewSha256, thumbnailSha256);
        need("a volume", ...volumes.map(({ meshSha256 }) => meshSha256));
      }
    }
    for (const { id } of (await at.library.listEntries({})).entries)
      for (const revision of (await at.library.getEntry({ id })).revisions) {
        need("a revision", revision.previewSha256, revision.thumbnailSha256);
        need("a part's file", libraryOf(at.quarn).source(revision.id)?.sha256);
      }
    for (const { id } of at.quarn.jobs.list()) {
      const { frames, job } = await at.client(HistoryService).getJob({ id });
      need("a print", job?.slice?.meshSha256, job?.timelapse?.sha256);
      need("a print's picture", ...frames.map(({ sha256 }) => sha256));
    }
  };

  const bytes = () => Buffer.from(`${roll()}`);
  // Each deed reads `at` when it runs, because a restart puts another quarn there.
  const deeds = [
    () => at.bring(Math.ceil(roll() * 12)),
    () => at.beds.createBed({}),
    // Parts come onto beds, some with a volume that is nowhere else.
    async () => {
      const [bed, part] = [aBed(), one(at.quarn.entries.list())];
      if (!bed || !part) return;
      // Heights from 20 to 21 never meet those of brought parts, which are whole numbers up to 12,
      // so only this volume names the mesh.
      const meshSha256 = await at.quarn.blobs.put(block(20 + roll()));
      const volumes = roll() < 0.5 ? [{ id: "v", name: "Hole", meshSha256 }] : [];
      const item = { id: `${roll()}`, entryId: part.id, name: part.name, volumes };
      // A bed keeps its last three items: a fourth pushes out the first, which can then come back
      // only through `held`.
      await at.save(bed, [...bed.items, create(BedItemSchema, item)].slice(-3));
      hold(bed);
    },
    async () => {
      const bed = aBed();
      if (!bed) return;
      await at.save(bed);
      hold(bed);
    },
    async () => {
      const { bed, until = 0 } = one(held) ?? {};
      if (bed && until > looks) await at.save(bed, bed.items);
    },
    async () => {
      const groupId = aBed()?.groupId ?? "";
      const { versions } = await at.beds.listBedVersions({ groupId });
      await at.beds.restoreBedVersion({ groupId, number: one(versions)?.number });
    },
    async () => {
      // A print needs a finished slice, as its job takes over the bed's summary.
      await at.sliced();
      const bed = aBed();
      if (!bed?.summary) return;
      const job = create(JobSchema, { id: `${roll()}`, bedId: bed.id, slice: bed.summary });
      at.quarn.jobs.put({ ...job, state: JobState.SUCCEEDED });
      filesOf(at.quarn).keepSources(job.id, bed);
      const frame = create(JobFrameSchema, { sha256: await at.quarn.blobs.put(bytes()) });
      filesOf(at.quarn).addPicture(job.id, frame);
    },
    () => at.quarn.blobs.put(bytes()),
    async () => {
      at.close();
      at = await open(at.folder);
    },
    async () => {
      // One look is the likeliest; LOOKS + 10 is enough for whatever nobody needs to go within a
      // single step.
      const times = one([1, 1, 2, LOOKS + 10]) ?? 1;
      // Others go on meanwhile.
      await Promise.all([at.look(times), one(deeds)?.()]);
      // Counted only after the round, so a deed that runs beside the looks still sees the earlier
      // number.
      looks += times;
    },
  ];
  for (let step = 0; step < STEPS; step++) {
    // What cannot be done at the moment is refused.
    await Promise.resolve(one(deeds)?.()).catch((error: unknown) => {
      // Refusals arrive as ConnectError; any other error ends the test.
      if (!(error instanceof ConnectError)) throw error;
    });
    await check();
  }
  expect([...missing]).toEqual([]);
  // A run that ended without beds, prints or looks would have shown little, so that fails too.
  expect([at.quarn.beds.size, at.quarn.jobs.size, looks].every(Boolean)).toBe(true);
}, 60_000);
