import { cpSync, fstatSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { create } from "@bufbuild/protobuf";
import { Code } from "@connectrpc/connect";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import {
  BedSchema,
  BedService,
  JobState,
  LibraryService,
  NotificationService,
  PairService,
  PrintAction,
  type Printer,
  PrinterService,
  PrinterStatus,
  SettingsService,
  SliceState,
} from "../../protocol";
import { host } from "../host";
import { printerOf } from "../printers/adding";
import { SHOP } from "../printers/seed";
import type { Quarn } from "../quarn";
import { enqueue } from "../queue/queue";
import { Records } from "../records";
import { plain } from "../table";
import { testFolder, testQuarn } from "../test-quarn";
import { holdFolder } from "./folder-lock";

afterEach(() => {
  disk.problem = "";
  disk.refuses = "";
});

/**
 * What befalls whoever writes to it, as "ENOSPC", what else it does not do, and the writes that it still
 * has to do.
 */
const disk = vi.hoisted(() => ({
  problem: "",
  refuses: "" as "" | "renaming" | "syncing a folder",
  syncs: [] as ((error?: Error) => void)[],
}));

vi.mock("node:fs", async (original) => {
  const real = await original<typeof import("node:fs")>();
  return {
    ...real,
    writeSync: (...args: Parameters<typeof real.writeSync>) => {
      if (disk.problem) throw Object.assign(new Error("not written"), { code: disk.problem });
      return real.writeSync(...args);
    },
    renameSync: (from: string, to: string) => {
      if (disk.refuses === "renaming") throw new Error("EPERM");
      real.renameSync(from, to);
    },
    fsyncSync: (file: number) => {
      if (disk.refuses === "syncing a folder" && fstatSync(file).isDirectory())
        throw new Error("EINVAL");
      real.fsyncSync(file);
    },
    fdatasync: (_file: number, done: (error: Error | null) => void) =>
      void disk.syncs.push((error) => done(error ?? null)),
  };
});

/** The disk writes whatever it is given, at once. */
function writeAlways() {
  const timer = setInterval(() => disk.syncs.splice(0).map((done) => done()), 1);
  onTestFinished(() => clearInterval(timer));
}

function addRowan(quarn: Quarn): string {
  const rowan = SHOP.find(({ name }) => name === "Rowan") as (typeof SHOP)[number];
  const machine = quarn.machines.put({ ...rowan, knownCode: rowan.accessCode });
  return quarn.printers.put(printerOf(quarn, machine)).id;
}

function enqueueHooks(quarn: Quarn): void {
  const summary = { model: "A1", material: "PLA", estimateSeconds: 3600 };
  const sliced = { sliceState: SliceState.READY, summary, variants: [{ model: "A1", summary }] };
  const items = [{ id: "hook", name: "Hook", mesh: { x: 20, y: 20, z: 30 } }];
  quarn.beds.put(create(BedSchema, { id: "hooks", target: { any: true }, items, ...sliced }));
  enqueue(quarn, { bedIds: ["hooks"], count: 1, later: false, front: false });
}

test("with a full disk nothing is changed that cannot be kept, and prints go on", async () => {
  writeAlways();
  const { quarn, client, folder, close } = await testQuarn();
  const beds = client(BedService);
  const count = async () => (await beds.listBeds({})).beds.length;
  await beds.createBed({});
  quarn.clock.speed = 1000;
  const settings = client(SettingsService);
  await settings.setRegistry({ url: "https://registry.example", key: "mine" });
  const pairs = client(PairService);
  const { code } = await pairs.makeCode({});
  disk.problem = "ENOSPC";
  await expect(beds.createBed({})).rejects.toMatchObject({
    code: Code.ResourceExhausted,
    rawMessage: expect.stringContaining("is full"),
  });
  expect(await count()).toBe(1);
  // Nor what a call changes after it has waited for something.
  await expect(settings.checkRegistry({})).rejects.toMatchObject({ code: Code.ResourceExhausted });
  await expect(pairs.join({ code })).rejects.toMatchObject({ code: Code.ResourceExhausted });
  expect(await pairs.checkCode({ code })).toMatchObject({ gone: false });
  const layers = quarn.note("layers", 0);
  layers.value = 7;
  expect(layers.value).toBe(7);

  // What takes its time and changes nothing is answered all the same.
  await client(LibraryService).checkPartUpdates({});

  disk.problem = "";
  expect(await pairs.join({ code })).toMatchObject({ token: expect.any(String) });
  await beds.createBed({});
  close();
  const again = await testQuarn({ folder });
  expect(again.quarn.note("layers", 0).value).toBe(7);
  expect((await again.client(BedService).listBeds({})).beds).toHaveLength(2);
});

test("what a full disk refused is done as if it had never been tried", async () => {
  writeAlways();
  const { quarn, client } = await testQuarn();
  const printerId = addRowan(quarn);
  const printers = client(PrinterService);
  const { bed } = await client(BedService).createBed({});
  const { kinds } = await printers.listChangerKinds({});
  const kindId = kinds.find(({ name }) => name === "Plate stack")?.id;
  const set = () => printers.setPlateChanger({ printerId, kindId });
  disk.problem = "ENOSPC";
  await expect(set()).rejects.toMatchObject({ code: Code.ResourceExhausted });
  disk.problem = "";
  await set();
  expect(quarn.beds.get(bed?.id ?? "")?.plate?.keepOut).toHaveLength(1);
});

test("a print starts once its start is on the disk, and can be stopped whatever the disk does", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "setInterval", "Date", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const { quarn, client, folder, close } = await testQuarn();
  const printerId = addRowan(quarn);
  enqueueHooks(quarn);
  const job = () => quarn.jobs.list()[0];
  const notices = () => quarn.notifications.list().map(({ title, state }) => `${state}: ${title}`);
  for (const [problem, told] of [
    ["ENOSPC", "The disk that quarn writes to is full"],
    ["EROFS", "quarn cannot write to the disk where it keeps its data"],
  ] as const) {
    disk.problem = problem;
    await vi.advanceTimersByTimeAsync(6000);
    expect(job()).toMatchObject({ state: JobState.QUEUED, waiting: told });
    expect(notices()).toEqual([`open: ${told}`]);
  }

  disk.problem = "";
  await vi.advanceTimersByTimeAsync(60_000);
  const { status, plateClear } = quarn.printers.get(printerId) as Printer;
  expect([job()?.state, status, plateClear]).toEqual([JobState.STARTING, PrinterStatus.IDLE, true]);
  for (const written of disk.syncs.splice(0)) written();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(quarn.printers.get(printerId)?.status).toBe(PrinterStatus.PREPARING);

  disk.problem = "ENOSPC";
  await client(PrinterService).controlPrint({ printerId, action: PrintAction.STOP });
  expect(job()?.state).toBe(JobState.CANCELED);
  // There is room again just before the end.
  disk.problem = "";
  close();
  const again = await testQuarn({ folder });
  expect(again.quarn.jobs.list()[0]?.state).toBe(JobState.CANCELED);
});

test("a copy of the data starts nothing on plates that it may not know to be full", async () => {
  writeAlways();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { quarn, folder, close } = await testQuarn();
  const printerId = addRowan(quarn);
  enqueueHooks(quarn);
  const records = readFileSync(join(folder, "records"));
  const copy = testFolder();
  cpSync(folder, copy, { recursive: true });
  const stateIn = async ({ jobs }: Quarn) => {
    await vi.advanceTimersByTimeAsync(6000);
    return jobs.list()[0]?.state;
  };
  expect(await stateIn(quarn)).toBe(JobState.STARTING);
  close();
  const again = await testQuarn({ folder });
  expect(again.quarn.printers.get(printerId)?.plateClear).toBe(true);
  again.close();

  writeFileSync(join(folder, "records"), records);
  for (const of of [folder, copy]) {
    const { quarn, client } = await testQuarn({ folder: of });
    expect(await stateIn(quarn)).toBe(JobState.QUEUED);
    expect(quarn.notifications.list()[0]?.title).toContain("plates are clear");
    await client(PrinterService).setPlateClear({ printerId, clear: true });
    expect(await stateIn(quarn)).toBe(JobState.STARTING);
  }
});

test("records are found again when a drive does not do all that writing them anew asks of it", () => {
  const records = new Records(join(testFolder(), "records"));
  const things = records.tableOnDisk("things", plain<{ id: string }>());
  const ids = () => things.list().map(({ id }) => id);
  for (const id of ["a", "b", "c"]) things.put({ id });
  things.delete("a");
  disk.refuses = "renaming";
  expect(() => records.tidy()).toThrow();
  things.put({ id: "d" });
  expect(ids()).toEqual(["b", "c", "d"]);
  disk.refuses = "syncing a folder";
  records.tidy();
  things.put({ id: "e" });
  expect(ids()).toEqual(["b", "c", "d", "e"]);
  records.close();
  // Another quarn may have them by now.
  expect(() => records.tidy()).toThrow("is ending");
});

test("what a call sets off is kept later, also while the call goes on", async () => {
  writeAlways();
  const { quarn, close, folder } = await testQuarn();
  const [asked, later] = [quarn.note("asked", 0), quarn.note("later", 0)];
  let setOff: Promise<void> | undefined;
  quarn.records.follow(() => {
    setOff ??= Promise.resolve().then(() => {
      disk.problem = "ENOSPC";
      later.value = 1;
    });
  });
  await quarn.records.answer(async () => {
    asked.value = 1;
    await setOff;
    disk.problem = "";
  });
  close();
  const again = await testQuarn({ folder });
  expect(again.quarn.note("later", 0).value).toBe(1);
});

test("a change is answered once it is on the disk, together with others of that moment", async () => {
  const { client, folder } = await testQuarn();
  const path = join(folder, "records");
  const beds = client(BedService);
  disk.syncs.length = 0;
  let answered = 0;
  const calls = Array.from({ length: 4 }, async () => {
    await beds.createBed({});
    answered++;
  });
  await vi.waitFor(async () => expect((await beds.listBeds({})).beds).toHaveLength(4));
  expect([answered, disk.syncs.length]).toEqual([0, 1]);
  disk.syncs.pop()?.();
  await vi.waitFor(() => expect(disk.syncs.length + answered).toBeGreaterThan(0));
  disk.syncs.pop()?.();
  await Promise.all(calls);

  // What the disk lost is written once more.
  const made = beds.createBed({});
  await vi.waitFor(() => expect(disk.syncs).toHaveLength(1));
  const before = statSync(path).ino;
  disk.syncs.pop()?.(new Error("EIO"));
  await made;
  expect(statSync(path).ino).not.toBe(before);
});

test("one quarn holds its folder, and starts whatever its small files say", async () => {
  writeAlways();
  const folder = testFolder();
  for (const text of ["", "{", "null", '{"port":"far"}']) {
    writeFileSync(join(folder, "host.json"), text);
    writeFileSync(join(folder, "app.token"), text);
    const running = await host(folder, { ports: [0] });
    expect(readFileSync(join(folder, "app.token"), "utf8")).toMatch(/^[0-9a-f]{64}$/);
    await expect(holdFolder(folder, 0)).rejects.toThrow("Another quarn");
    running.close();
  }
  (await holdFolder(folder))();
});

test("a person hears of damaged records, and of some that are gone", async () => {
  writeAlways();
  const { folder, quarn, client, close } = await testQuarn();
  await client(BedService).createBed({});
  const printerId = addRowan(quarn);
  quarn.records.tidy();
  close();
  const path = join(folder, "records");
  const bytes = readFileSync(path);
  bytes.writeUInt8(bytes.readUInt8(30) ^ 4, 30);
  writeFileSync(path, bytes);
  const again = await testQuarn({ folder });
  const { notifications } = await again.client(NotificationService).listNotifications({});
  expect(notifications[0]?.body).toContain("records damaged");
  // What said that its plate is full may be what was lost.
  expect(again.quarn.printers.get(printerId)?.plateClear).toBe(false);
  expect((await again.client(BedService).listBeds({})).beds).toHaveLength(1);
  again.close();
  rmSync(path);
  const anew = await testQuarn({ folder });
  const { notifications: later } = await anew.client(NotificationService).listNotifications({});
  expect(later[0]?.title).toBe("quarn's data was gone");
});

test("settings of another version are those it had, and the usual ones for the rest", async () => {
  writeAlways();
  const { folder, quarn, client, close } = await testQuarn();
  await client(SettingsService).setCheckEvery({ seconds: 60 });
  const note = quarn.note<Record<string, unknown>>("settings", {});
  const { keys: _, onshape: __, ...others } = note.value;
  note.value = { ...others, registry: null };
  close();
  const again = await testQuarn({ folder });
  const settings = await again.client(SettingsService).getSettings({});
  expect(settings.vision?.checkEverySeconds).toBe(60);
  expect(settings.registry?.url).toBe("");
});
