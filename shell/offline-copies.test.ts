import { mkdirSync, mkdtempSync, rmSync, utimesSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { type Config, saveConfig } from "./config";
import { copies, forgetCopies, keepCopy, ownerOf } from "./offline-copies";

const desktop = vi.hoisted(() => ({ folder: "" }));
vi.mock("electron", () => ({ app: { getPath: () => desktop.folder } }));

const joined: Config = { hosting: false, server: "http://127.0.0.1:1", token: "t", device: "desk" };
const owner = ownerOf(joined);
const bytes = new TextEncoder().encode("beds");

beforeEach(async () => {
  desktop.folder = mkdtempSync(join(tmpdir(), "quarn-copies-"));
  await saveConfig(joined);
  return () => rmSync(desktop.folder, { recursive: true });
});

test("a kept list comes back with its time, which a page can renew", async () => {
  await keepCopy(owner, "live/beds", bytes);
  const file = join(desktop.folder, "copies", owner, "live.beds.pb");
  utimesSync(file, 1, 1);
  const kept = await copies();
  expect(kept.owner).toBe(owner);
  expect(kept.lists["live/beds"]?.at).toBe(1000);
  expect(Buffer.from(kept.lists["live/beds"]?.bytes ?? []).toString()).toBe("beds");

  await keepCopy(owner, "live/beds");
  await keepCopy(owner, "live/printers");
  const renewed = await copies();
  expect(Object.keys(renewed.lists)).toEqual(["live/beds"]);
  expect(renewed.lists["live/beds"]?.at).toBeGreaterThan(Date.now() - 10_000);
});

test("what a page may not keep is dropped", async () => {
  await keepCopy("this-computer", "live/beds", bytes);
  for (const key of ["../config", "live.beds", "Live/beds", "live//beds", 1])
    await keepCopy(owner, key, bytes);
  await keepCopy(owner, "live/beds", "text");
  await keepCopy(owner, "live/beds", new ArrayBuffer(64 * 1024 * 1024 + 1));
  expect(await copies()).toEqual({ owner, lists: {} });
  // By hand, with the quarn before still in the settings.
  await saveConfig({ ...joined, hosting: true });
  await keepCopy(owner, "live/beds", bytes);
  expect(await copies()).toEqual({ owner: "this-computer", lists: {} });
});

test("a list that could not be kept does not leave an earlier one to pass for it", async () => {
  await keepCopy(owner, "live/beds", bytes);
  // As a full disk, this takes no new file.
  mkdirSync(join(desktop.folder, "copies", owner, "live.beds.pb.tmp", "x"), { recursive: true });
  await keepCopy(owner, "live/beds", new Uint8Array(1));
  await keepCopy(owner, "live/beds");
  expect((await copies()).lists).toEqual({});
});

test("each quarn has its own copies, and a forgotten one none", async () => {
  const write = keepCopy(owner, "live/beds", bytes);
  await forgetCopies(owner);
  await write;
  expect((await copies()).lists).toEqual({});

  await keepCopy(owner, "live/beds", bytes);
  await saveConfig({ ...joined, hosting: true });
  expect(await copies()).toEqual({ owner: "this-computer", lists: {} });
  await saveConfig(joined);
  expect(Object.keys((await copies()).lists)).toEqual(["live/beds"]);
  await saveConfig({ ...joined, token: "" });
  expect(await copies()).toEqual({ owner: "", lists: {} });
});
