import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { SettingsService } from "../../../protocol";
import { testQuarn } from "../test-quarn";
import { storageOf } from "./storage";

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
