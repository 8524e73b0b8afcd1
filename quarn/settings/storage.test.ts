import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { afterEach, expect, test, vi } from "vitest";
import { DeriveState, SettingsService, SliceState, TaskService } from "../../protocol";
import { setsOf } from "../beds/sets";
import { sha256 } from "../blobs";
import { damagedFilesOf } from "../keeping/damaged-files";
import { libraryOf } from "../library/library";
import { readAgain } from "../library/read-again";
import { derive } from "../library/reading";
import { polygon, raised } from "../mesh/shapes";
import { testFolder, testQuarn } from "../test-quarn";
import { filesIn } from "./file-folders";

/** A drive of its own, and whether its disk and the one with the records can be written. */
const drive = vi.hoisted(() => ({
  path: "",
  isReadOnly: false,
  isFull: false,
  areRecordsFull: false,
  /** It gives none of its files for a moment. */
  isBusy: false,
  /** Files arrive there once this is over. */
  slowness: Promise.resolve(),
  has: (path: unknown) => drive.path !== "" && String(path).startsWith(drive.path),
  check: (path: unknown, code = "EROFS") => {
    if (drive.isReadOnly && drive.has(path))
      throw Object.assign(new Error("read-only file system"), { code });
  },
}));

vi.mock("node:fs", async (original) => {
  const real = await original<typeof import("node:fs")>();
  return {
    ...real,
    mkdirSync: (path: string, how?: { recursive?: boolean }) => {
      // So it is said by Node.
      drive.check(path, how?.recursive ? "ENOENT" : "EROFS");
      return real.mkdirSync(path, how);
    },
    statSync: (path: string, how: object) => {
      const file = real.statSync(path, how);
      return file && drive.has(path) ? Object.assign(file, { dev: 0 }) : file;
    },
    statfsSync: (path: string) => {
      const disk = real.statfsSync(path);
      return drive.has(path) && drive.isFull ? Object.assign(disk, { bavail: 0 }) : disk;
    },
    createReadStream: (path: string, how: object) => {
      const file = real.createReadStream(path, how);
      if (drive.isBusy && drive.has(path))
        file.destroy(Object.assign(new Error("it took too long"), { code: "ETIMEDOUT" }));
      return file;
    },
    writeSync: (...args: Parameters<typeof real.writeSync>) => {
      if (drive.areRecordsFull) throw Object.assign(new Error("no space left"), { code: "ENOSPC" });
      return real.writeSync(...args);
    },
  };
});

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  const { link, rename, rm } = real;
  return {
    ...real,
    link: async (from: string, to: string) => {
      if (drive.has(to)) await drive.slowness;
      return link(from, to);
    },
    rename: async (from: string, to: string) => {
      drive.check(from);
      return rename(from, to);
    },
    rm: async (path: string, how: object) => {
      drive.check(path);
      return rm(path, how);
    },
  };
});

afterEach(() => {
  const slowness = Promise.resolve();
  Object.assign(drive, {
    path: "",
    isReadOnly: false,
    isFull: false,
    areRecordsFull: false,
    isBusy: false,
    slowness,
  });
});

/** A quarn, and a drive that its files can go to. */
async function withDrive() {
  const { quarn, client, folder, close } = await testQuarn();
  drive.path = join(folder, "drive");
  mkdirSync(drive.path);
  const settings = client(SettingsService);
  const move = (to: string) => settings.moveStorage({ folder: to });
  const moved = () =>
    vi.waitFor(() => expect(quarn.storage.value).toMatchObject({ to: "", others: [] }));
  return {
    quarn,
    client,
    folder,
    close,
    move,
    moved,
    moveAll: (to: string) => move(to).then(moved),
    put: (...texts: string[]) =>
      Promise.all(texts.map((text) => quarn.blobs.put(Buffer.from(text)))),
    report: async () => (await settings.getStorage({})).storage,
  };
}

/** Has files arrive on the drive only once the answer is called. */
function slowDown(): () => void {
  let goOn = () => {};
  drive.slowness = new Promise((done) => {
    goOn = done;
  });
  return goOn;
}

const CORNERS = [0, 20, 20, 0].map((x, i): [number, number] => [x, i < 2 ? 0 : 20]);
const BLOCK = raised(polygon(CORNERS), 10);

test("a move takes nothing away before all is there, and can be given up, also when its drive is gone", async () => {
  const { quarn, folder, close, move, moved, put, report } = await withDrive();
  const files = await put("a", "b", "c");
  const held = join(drive.path, "quarn files");
  const allAreHere = async ({ blobs } = quarn) => {
    expect(files.map((file) => blobs.missing(file))).toEqual(files.map(() => ""));
    const read = await Promise.all(files.map(async (file) => `${await blobs.read(file)}`));
    expect(read).toEqual(["a", "b", "c", "late", "later"].slice(0, files.length));
  };
  for (const isUnplugged of [true, false]) {
    const goOn = slowDown();
    await move(drive.path);
    files.push(...(await put(isUnplugged ? "late" : "later")));
    expect(await report()).toMatchObject({
      folder: { path: held, connected: true },
      move: { waitingFor: "" },
    });
    if (isUnplugged) {
      renameSync(drive.path, `${drive.path} unplugged`);
      expect(await report()).toMatchObject({
        folder: { connected: false },
        move: { waitingFor: "drive" },
      });
    }
    await allAreHere();
    await move("");
    goOn();
    await moved();
    await vi.waitFor(async () => expect((await report())?.move).toBeUndefined());
    await allAreHere();
    if (isUnplugged) renameSync(`${drive.path} unplugged`, drive.path);
    else expect(existsSync(held)).toBe(false);
  }
  // It goes on when quarn is started again.
  const goOn = slowDown();
  await move(drive.path);
  close();
  goOn();
  const again = await testQuarn({ folder });
  await vi.waitFor(() => expect(filesIn(quarn.blobs.own)).toEqual([]));
  expect(again.quarn.blobs.folder).toBe(held);
  await allAreHere(again.quarn);
});

test("files go nowhere where there is no room, and it is said once why", async () => {
  const { quarn, move, moved, put, report } = await withDrive();
  const told = vi.spyOn(console, "error");
  await put("a", "b");
  drive.areRecordsFull = true;
  await expect(move(drive.path)).rejects.toThrow("is full");
  drive.areRecordsFull = false;
  expect((await report())?.move).toBeUndefined();
  drive.isFull = true;
  await expect(move(drive.path)).rejects.toThrow("not enough room");
  expect(quarn.storage.value.to).toBe("");

  drive.isFull = false;
  const goOn = slowDown();
  await move(drive.path);
  await put("c");
  drive.isFull = true;
  goOn();
  const why = `There is not enough room for all files in ${join(drive.path, "quarn files")}`;
  await vi.waitFor(async () => expect((await report())?.move?.problem).toBe(why));
  expect([quarn.blobs.folder, told.mock.calls]).toEqual([quarn.blobs.own, []]);
  drive.isFull = false;
  const writeAgain = slowDown();
  await move(drive.path);
  // All has come, but not the word for it.
  drive.areRecordsFull = true;
  writeAgain();
  await vi.waitFor(async () => expect((await report())?.move?.problem).toContain("is full"));
  expect(filesIn(quarn.blobs.own)).not.toEqual([]);
  drive.areRecordsFull = false;
  await move(drive.path);
  await moved();
});

test("a damaged file stays behind while the others move, and is told", async () => {
  const { quarn, moveAll, put } = await withDrive();
  const files = await put("a", "b", "c");
  writeFileSync(quarn.blobs.path(files[1] ?? ""), "B");
  // Whoever asks for it at the moment in which it is set aside finds it gone.
  quarn.blobs.keeper?.lost(files[1] ?? "");
  await moveAll(drive.path);
  expect(files.map((file) => quarn.blobs.has(file))).toEqual([true, false, true]);
  damagedFilesOf(quarn).tell();
  const [notice] = quarn.notifications.list();
  const aside = /kept in (.*)\.$/.exec(notice?.body ?? "")?.[1] ?? "";
  expect(readFileSync(join(aside, files[1] ?? ""), "utf8")).toBe("B");
});

test("files that a drive does not give for a moment can still be had from there, and come later", async () => {
  const { quarn, move, moved, moveAll, put, report } = await withDrive();
  const files = await put("a", "b", "c");
  await moveAll(drive.path);
  drive.isBusy = true;
  await move("");
  await vi.waitFor(async () => expect((await report())?.move?.problem).toContain("read"));
  drive.isBusy = false;
  expect(files.map((file) => quarn.blobs.has(file))).toEqual([true, true, true]);
  await move("");
  await moved();
  expect(filesIn(quarn.blobs.own)).toEqual(expect.arrayContaining(files));
});

test("files can be had and taken from a drive that can only be read, but for a damaged one", async () => {
  const { quarn, moveAll, put } = await withDrive();
  const files = await put("a", "b", "c");
  await moveAll(drive.path);
  const damaged = quarn.blobs.path(files[1] ?? "");
  writeFileSync(damaged, "B");
  drive.isReadOnly = true;
  await expect(quarn.blobs.readWhole(files[1] ?? "")).rejects.toThrow("damaged");
  await moveAll("");
  expect(files.map((file) => quarn.blobs.has(file))).toEqual([true, false, true]);
  // What is left there is nobody's to remove, also once it can be.
  drive.isReadOnly = false;
  await put("b");
  expect(readFileSync(damaged, "utf8")).toBe("B");
});

test("what was being read when the program ended is found where the files were moved", async () => {
  const { quarn, folder, close, moveAll } = await withDrive();
  const { id } = libraryOf(quarn).add({ name: "Block" }, await derive(quarn, BLOCK));
  await moveAll(drive.path);
  readAgain(quarn, id);
  close();
  const again = await testQuarn({ folder });
  const latest = () => again.quarn.entries.get(id)?.latest;
  await vi.waitFor(() => expect(latest()?.deriveState).not.toBe(DeriveState.PENDING));
  expect(latest()?.deriveError).toBe("");
});

test("files leave a folder without what else is in it, and never go into the one that holds them", async () => {
  const one = await withDrive();
  const { path } = drive;
  const other = await withDrive();
  const files = new Map<typeof one, string[]>();
  for (const at of [one, other]) {
    files.set(at, await at.put("the same part", `of ${at.quarn.identity.id}`));
    await at.moveAll(path);
  }
  const held = join(path, "quarn files");
  expect(one.quarn.blobs.folder).toBe(held);
  for (const inside of [held, join(held, "ab")]) {
    mkdirSync(inside, { recursive: true });
    await expect(one.move(inside)).rejects.toThrow("Choose one outside it");
  }
  await one.moveAll(path);
  writeFileSync(join(held, "letter.txt"), "a person's own");

  await one.moveAll("");
  expect(readFileSync(join(held, "letter.txt"), "utf8")).toBe("a person's own");
  for (const [{ quarn }, all] of files)
    expect(all.map((hash) => quarn.blobs.has(hash))).toEqual([true, true]);
  await other.moveAll("");
  for (const hash of files.get(other) ?? [])
    expect(existsSync(other.quarn.blobs.path(hash))).toBe(true);
});

test("new files and slices wait while the drive is unplugged, and nothing on it is forgotten", async () => {
  const { quarn, client, folder, close, move, moved, moveAll, put, report } = await withDrive();
  quarn.clock.speed = 1000;
  const { path } = drive;
  const unplugged = join(folder, "unplugged");
  const [early = ""] = await put("early");
  const part = libraryOf(quarn).add({ name: "Block" }, await derive(quarn, BLOCK));
  await moveAll(path);

  renameSync(path, unplugged);
  const [late = ""] = await put("late");
  expect([quarn.blobs.missing(early), quarn.blobs.missing(late)]).toEqual(["drive", ""]);
  expect((await report())?.folder).toMatchObject({ connected: false, waitingFiles: 1 });
  expect(existsSync(path)).toBe(false);
  const items = [{ id: "a", entryId: part.id, name: "Block" }];
  const [bed] = setsOf(quarn).add([{ name: "Blocks", items }], { what: "made the bed" });
  const slice = () => quarn.beds.get(bed?.id ?? "")?.sliceState;
  const details = async () => (await client(TaskService).listTasks({})).tasks.map((t) => t.detail);
  await vi.waitFor(async () => expect(await details()).toEqual(["drive is not connected"]));
  expect(slice()).toBe(SliceState.PENDING);
  // It may never come back, which holds up nothing: the others go wherever they are wanted.
  for (const to of ["", testFolder()]) {
    await move(to);
    await vi.waitFor(() => expect(quarn.blobs.path(late)).toContain(to || quarn.blobs.own));
    await vi.waitFor(async () => expect((await report())?.move?.waitingFor).toBe("drive"));
  }

  renameSync(unplugged, path);
  await moved();
  await vi.waitFor(() => expect(slice()).toBe(SliceState.READY));
  expect(await Promise.all([early, late].map((file) => quarn.blobs.read(file)))).toEqual(
    ["early", "late"].map((text) => Buffer.from(text)),
  );

  // It may also come back while quarn is closed.
  await moveAll(path);
  renameSync(path, unplugged);
  const [last = ""] = await put("last");
  close();
  renameSync(unplugged, path);
  // One that was cut short on its way is of no use to anybody.
  const half = join(quarn.blobs.waiting, "arriving", "half");
  writeFileSync(half, "las");
  const again = await testQuarn({ folder });
  await vi.waitFor(() => expect(again.quarn.blobs.path(last)).toContain(path));
  expect(existsSync(half)).toBe(false);
});

test("files that moved since an earlier copy of the records was made are found once that is put back", async () => {
  const { folder, close, moveAll, put } = await withDrive();
  const files = await put("a", "b");
  const records = readFileSync(join(folder, "records"));
  await moveAll(drive.path);
  files.push(...(await put("late")));
  close();
  writeFileSync(join(folder, "records"), records);
  const { quarn } = await testQuarn({ folder });
  expect(files.map((file) => quarn.blobs.has(file))).toEqual([true, true, true]);
  expect(quarn.blobs.folder).toContain(drive.path);
});

test("a file that is still coming while the others move arrives", async () => {
  const { quarn, moveAll } = await withDrive();
  const bytes = Buffer.from("a long one");
  const sent = new PassThrough();
  const received = quarn.blobs.receive(sha256(bytes), sent);
  sent.write(bytes.subarray(0, 4));
  await moveAll(drive.path);
  sent.end(bytes.subarray(4));
  expect(await received).toBe(true);
  expect(await quarn.blobs.read(sha256(bytes))).toEqual(bytes);
});

test("a drive that comes back under another name is known by its files once a person names it", async () => {
  const { quarn, folder, moveAll, put } = await withDrive();
  const again = join(folder, "drive 1");
  const [early = ""] = await put("early");
  await moveAll(drive.path);
  renameSync(drive.path, again);
  const [late = ""] = await put("late");
  await moveAll(again);
  expect([early, late].map((file) => quarn.blobs.missing(file))).toEqual(["", ""]);
  expect([early, late].every((file) => quarn.blobs.path(file).startsWith(again))).toBe(true);
  expect(quarn.blobs.away).toBe("");
});
