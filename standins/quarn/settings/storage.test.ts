import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { expect, onTestFinished, test, vi } from "vitest";
import { DeriveState, SettingsService, SliceState, TaskService } from "../../../protocol";
import { setsOf } from "../beds/sets";
import { sha256 } from "../blobs";
import { damagedFilesOf } from "../keeping/damaged-files";
import { libraryOf } from "../library/library";
import { readAgain } from "../library/read-again";
import { derive } from "../library/reading";
import { polygon, raised } from "../mesh/shapes";
import { testFolder, testQuarn } from "../test-quarn";
import { storageOf } from "./storage";

/** A drive that can only be read, where there is one. */
const readOnly = vi.hoisted(() => ({ drive: "" }));

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  const check = (path: unknown, code = "EROFS") => {
    if (readOnly.drive && String(path).startsWith(readOnly.drive))
      throw Object.assign(new Error("read-only file system"), { code });
  };
  const { mkdir, rename, rm } = real;
  return {
    ...real,
    mkdir: async (path: string, how: { recursive?: boolean }) => {
      // So it is said by Node.
      check(path, how.recursive ? "ENOENT" : "EROFS");
      return mkdir(path, how);
    },
    rename: async (from: string, to: string) => {
      check(from);
      return rename(from, to);
    },
    rm: async (path: string, how: object) => {
      check(path);
      return rm(path, how);
    },
  };
});

const CORNERS = [0, 20, 20, 0].map((x, i): [number, number] => [x, i < 2 ? 0 : 20]);
const BLOCK = raised(polygon(CORNERS), 10);

test("every file can be had while all move, the drive goes away and they are called back", async () => {
  const { quarn, client, folder } = await testQuarn();
  const settings = client(SettingsService);
  const storage = async () => (await settings.getStorage({})).storage;
  const put = (text: string) => quarn.blobs.put(Buffer.from(text));
  const files = await Promise.all(["a", "b", "c", "d"].map(put));
  const drive = join(folder, "drive");
  mkdirSync(drive);
  quarn.clock.speed = 30;
  await settings.moveStorage({ folder: drive });
  await vi.waitFor(async () => expect((await storage())?.move?.doneBytes).toBeGreaterThan(0n));

  storageOf(quarn).setAway("Depot");
  files.push(await put("late"));
  expect(await storage()).toMatchObject({
    folder: { connected: false, drive: "Depot", own: false, waitingFiles: 1, waitingBytes: 4n },
    move: { waitingFor: "Depot" },
  });
  const missing = files.map((file) => quarn.blobs.missing(file));
  expect([missing.includes("Depot"), missing.at(-1)]).toEqual([true, ""]);

  storageOf(quarn).setAway("");
  await settings.moveStorage({ folder: "" });
  await vi.waitFor(async () => expect((await storage())?.move).toBeUndefined());
  const last = { connected: true, own: true, waitingFiles: 0 };
  expect((await storage())?.folder).toMatchObject(last);
  const read = await Promise.all(files.map(async (file) => `${await quarn.blobs.read(file)}`));
  expect(read).toEqual(["a", "b", "c", "d", "late"]);
});

test("a damaged file stays behind while the others move, and is told", async () => {
  const { quarn, client, folder } = await testQuarn();
  quarn.clock.speed = 1000;
  const put = (text: string) => quarn.blobs.put(Buffer.from(text));
  const files = await Promise.all(["a", "b", "c"].map(put));
  writeFileSync(quarn.blobs.path(files[1] ?? ""), "B");
  // Whoever asks for it at the moment in which it is set aside finds it gone.
  quarn.blobs.keeper?.lost(files[1] ?? "");
  const drive = join(folder, "drive");
  mkdirSync(drive);
  await client(SettingsService).moveStorage({ folder: drive });
  await vi.waitFor(() => expect(quarn.blobs.others).toEqual([]));
  expect(files.map((file) => quarn.blobs.has(file))).toEqual([true, false, true]);
  damagedFilesOf(quarn).tell();
  const [notice] = quarn.notifications.list();
  const aside = /kept in (.*)\.$/.exec(notice?.body ?? "")?.[1] ?? "";
  expect(readFileSync(join(aside, files[1] ?? ""), "utf8")).toBe("B");
});

test("files can be had and taken from a drive that can only be read, but for a damaged one", async () => {
  const { quarn, client, folder } = await testQuarn();
  onTestFinished(() => {
    readOnly.drive = "";
  });
  quarn.clock.speed = 1000;
  const put = (text: string) => quarn.blobs.put(Buffer.from(text));
  const files = await Promise.all(["a", "b", "c"].map(put));
  const drive = join(folder, "drive");
  mkdirSync(drive);
  const move = async (to: string) => {
    await client(SettingsService).moveStorage({ folder: to });
    await vi.waitFor(() => expect(quarn.blobs.others).toEqual([]), 5000);
  };
  await move(drive);
  writeFileSync(quarn.blobs.path(files[1] ?? ""), "B");
  readOnly.drive = drive;
  await expect(quarn.blobs.readWhole(files[1] ?? "")).rejects.toThrow("damaged");
  await move("");
  expect(files.map((file) => quarn.blobs.has(file))).toEqual([true, false, true]);
});

test("what was being read when the program ended is found where the files were moved", async () => {
  const first = await testQuarn();
  const { quarn, client, folder } = first;
  quarn.clock.speed = 1000;
  const { id } = libraryOf(quarn).add({ name: "Block" }, await derive(quarn, BLOCK));
  await client(SettingsService).moveStorage({ folder: testFolder() });
  await vi.waitFor(() => expect(quarn.blobs.others).toEqual([]));
  readAgain(quarn, id);
  first.close();
  const again = await testQuarn({ folder });
  const latest = () => again.quarn.entries.get(id)?.latest;
  await vi.waitFor(() => expect(latest()?.deriveState).not.toBe(DeriveState.PENDING));
  expect(latest()?.deriveError).toBe("");
});

test("files leave a folder without what else is in it, and never go into the one that holds them", async () => {
  const drive = join(testFolder(), "drive");
  mkdirSync(drive);
  const one = await testQuarn();
  const other = await testQuarn();
  const files = new Map<typeof one, string>();
  const move = async (at: typeof one, folder: string) => {
    await at.client(SettingsService).moveStorage({ folder });
    await vi.waitFor(() => expect(at.quarn.blobs.others).toEqual([]));
  };
  for (const at of [one, other]) {
    at.quarn.clock.speed = 1000;
    await at.quarn.blobs.put(Buffer.from("the same part"));
    files.set(at, await at.quarn.blobs.put(Buffer.from(`of ${at.quarn.identity.id}`)));
    await move(at, drive);
  }
  const held = join(drive, "quarn files");
  expect(one.quarn.blobs.folder).toBe(held);
  for (const inside of [held, join(held, "ab")]) {
    mkdirSync(inside, { recursive: true });
    await expect(move(one, inside)).rejects.toThrow("Choose one outside it");
  }
  await move(one, drive);
  writeFileSync(join(held, "letter.txt"), "a person's own");

  await move(one, "");
  expect(readFileSync(join(held, "letter.txt"), "utf8")).toBe("a person's own");
  for (const [{ quarn }, file] of files) {
    const all = [file, sha256(Buffer.from("the same part"))];
    expect(all.map((hash) => quarn.blobs.has(hash))).toEqual([true, true]);
  }
  await move(other, "");
  expect(existsSync(other.quarn.blobs.path(files.get(other) ?? ""))).toBe(true);
});

test("new files and slices wait while the drive is unplugged, and nothing on it is forgotten", async () => {
  const { quarn, client, folder, close } = await testQuarn();
  quarn.clock.speed = 1000;
  const settings = client(SettingsService);
  const [drive, unplugged] = [join(folder, "drive"), join(folder, "unplugged")];
  mkdirSync(drive);
  const early = await quarn.blobs.put(Buffer.from("early"));
  const part = libraryOf(quarn).add({ name: "Block" }, await derive(quarn, BLOCK));
  await settings.moveStorage({ folder: drive });
  await vi.waitFor(() => expect(quarn.blobs.others).toEqual([]));

  renameSync(drive, unplugged);
  const late = await quarn.blobs.put(Buffer.from("late"));
  expect([quarn.blobs.missing(early), quarn.blobs.missing(late)]).toEqual(["The drive", ""]);
  expect((await settings.getStorage({})).storage?.folder).toMatchObject({
    connected: false,
    waitingFiles: 1,
  });
  expect(existsSync(drive)).toBe(false);
  const items = [{ id: "a", entryId: part.id, name: "Block" }];
  const [bed] = setsOf(quarn).add([{ name: "Blocks", items }], { what: "made the bed" });
  const slice = () => quarn.beds.get(bed?.id ?? "")?.sliceState;
  const details = async () => (await client(TaskService).listTasks({})).tasks.map((t) => t.detail);
  await vi.waitFor(async () => expect(await details()).toEqual(["The drive is not connected"]));
  expect(slice()).toBe(SliceState.PENDING);
  // They are called back to this computer while they cannot come.
  await settings.moveStorage({ folder: "" });
  await vi.waitFor(async () => {
    expect((await settings.getStorage({})).storage?.move?.waitingFor).toBe("The drive");
  });

  renameSync(unplugged, drive);
  await vi.waitFor(() => expect(quarn.blobs.others).toEqual([]));
  await vi.waitFor(() => expect(slice()).toBe(SliceState.READY));
  expect(await Promise.all([early, late].map((file) => quarn.blobs.read(file)))).toEqual(
    ["early", "late"].map((text) => Buffer.from(text)),
  );

  // It may also come back while quarn is closed.
  await settings.moveStorage({ folder: drive });
  await vi.waitFor(() => expect(quarn.blobs.others).toEqual([]));
  renameSync(drive, unplugged);
  const last = await quarn.blobs.put(Buffer.from("last"));
  close();
  renameSync(unplugged, drive);
  // One that was cut short on its way is of no use to anybody.
  const half = join(quarn.blobs.waiting, "arriving", "half");
  writeFileSync(half, "las");
  const again = await testQuarn({ folder });
  again.quarn.clock.speed = 1000;
  await vi.waitFor(() => expect(again.quarn.blobs.others).toEqual([]));
  expect(again.quarn.blobs.path(last)).toContain(drive);
  expect(existsSync(half)).toBe(false);
});

test("a file that is still coming while the others move arrives", async () => {
  const { quarn, client, folder } = await testQuarn();
  quarn.clock.speed = 1000;
  const drive = join(folder, "drive");
  mkdirSync(drive);
  const bytes = Buffer.from("a long one");
  const sent = new PassThrough();
  const received = quarn.blobs.receive(sha256(bytes), sent);
  sent.write(bytes.subarray(0, 4));
  await client(SettingsService).moveStorage({ folder: drive });
  await vi.waitFor(() => expect(quarn.blobs.others).toEqual([]));
  sent.end(bytes.subarray(4));
  expect(await received).toBe(true);
  expect(await quarn.blobs.read(sha256(bytes))).toEqual(bytes);
});

test("a drive that comes back under another name is known by its files once a person names it", async () => {
  const { quarn, client, folder } = await testQuarn();
  quarn.clock.speed = 1000;
  const settings = client(SettingsService);
  const [drive, again] = [join(folder, "drive"), join(folder, "drive 1")];
  mkdirSync(drive);
  const early = await quarn.blobs.put(Buffer.from("early"));
  await settings.moveStorage({ folder: drive });
  await vi.waitFor(() => expect(quarn.blobs.others).toEqual([]));
  renameSync(drive, again);
  const late = await quarn.blobs.put(Buffer.from("late"));
  await settings.moveStorage({ folder: again });
  await vi.waitFor(() => expect(quarn.blobs.path(late)).toContain(again));
  expect([quarn.blobs.missing(early), quarn.blobs.away]).toEqual(["", undefined]);
  expect(quarn.blobs.path(early)).toContain(again);
});
