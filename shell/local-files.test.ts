import { createHash } from "node:crypto";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrowserWindow } from "electron";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { blobCacheUse, cachedBlob } from "./blob-cache";
import { saveConfig } from "./config";
import { listFolder, partBytes, places, sendFile, sendPart } from "./local-files";
import { saveBlob } from "./save-blob";

const desktop = vi.hoisted(() => ({ folder: "", chosen: "" }));
vi.mock("electron", () => ({
  app: { getPath: () => desktop.folder },
  dialog: {
    showSaveDialog: async () => ({ canceled: !desktop.chosen, filePath: desktop.chosen }),
  },
}));

/** A drive that has stopped answering, and how often it was asked. */
const silent = vi.hoisted(() => ({ drive: "", asked: 0 }));
vi.mock("node:fs/promises", async (real) => {
  const files = await real<typeof import("node:fs/promises")>();
  const unlessSilent = (read: (path: string) => Promise<unknown>) => (path: string) => {
    if (path !== silent.drive) return read(path);
    silent.asked++;
    return new Promise(() => {});
  };
  const { realpath, stat } = files;
  return { ...files, realpath: unlessSilent(realpath), stat: unlessSilent(stat) };
});

const shaOf = (text: string) => createHash("sha256").update(text).digest("hex");

/** A quarn's file store. */
const stored = new Map<string, string>();
const uploads: string[] = [];
let away = "";
let full = false;
/** How many requests end with the connection, as when the quarn starts anew. */
let drops = 0;
const server = createServer(async (request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? "", "http://quarn");
  const sha = pathname.slice("/blobs/".length);
  if (drops > 0) {
    drops--;
    request.socket.destroy();
    return;
  }
  if (full) {
    response.writeHead(413).end(" too large\n");
    return;
  }
  if (request.method === "PUT") {
    let body = "";
    for await (const chunk of request) body += chunk;
    uploads.push(searchParams.get("name") ?? "");
    stored.set(sha, body);
  }
  if (away) response.writeHead(503, { "x-quarn-away": away });
  else if (!stored.has(sha)) response.writeHead(404);
  response.end(request.method === "GET" ? stored.get(sha) : "");
});

const file = (name: string) => join(desktop.folder, name);
const joinQuarn = (token: string) => {
  const { port } = server.address() as AddressInfo;
  return saveConfig({ hosting: false, server: `http://127.0.0.1:${port}`, token, device: "desk" });
};

beforeAll(async () => {
  await once(server.listen(0, "127.0.0.1"), "listening");
});
beforeEach(async () => {
  desktop.folder = mkdtempSync(join(tmpdir(), "quarn-files-"));
  desktop.chosen = "";
  away = "";
  uploads.length = 0;
  stored.clear();
  await joinQuarn("first");
  return () => rmSync(desktop.folder, { recursive: true });
});
afterAll(() => {
  server.close();
});

test("a folder shows its folders by name, then its parts, the newest first", async () => {
  for (const name of ["b10", "b9", "A2", ".hidden"]) mkdirSync(file(name));
  symlinkSync(file("b9"), file("c-link"));
  symlinkSync(file("gone"), file("broken.stl"));
  for (const name of ["old.stl", "NEW.STEP", "notes.txt", "sliced.gcode.3mf", ".part.stl"])
    writeFileSync(file(name), "12345");
  utimesSync(file("old.stl"), 1, 1);
  writeFileSync(file("b9/far.stl"), "12345");
  utimesSync(file("b9/far.stl"), 2, 2);
  symlinkSync(file("b9/far.stl"), file("link.stl"));

  const { entries, parent } = await listFolder(desktop.folder);
  expect(parent).toBe(tmpdir());
  expect(entries.map(({ name }) => name)).toEqual([
    "A2",
    "b9",
    "b10",
    "c-link",
    "NEW.STEP",
    "link.stl",
    "old.stl",
  ]);
  expect(entries.at(-1)).toEqual({
    name: "old.stl",
    path: file("old.stl"),
    folder: false,
    size: 5,
    modified: 1000,
  });
  expect(await listFolder("/")).toMatchObject({ parent: "", error: "" });
  expect((await listFolder(file("gone"))).error).toBe("gone is not there any more");
});

test("a folder that does not answer is asked once, and holds up nobody for long", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  silent.drive = file("Downloads");
  mkdirSync(silent.drive);
  const found = places();
  const both = [listFolder(silent.drive), listFolder(silent.drive)];
  await vi.waitFor(() => expect(silent.asked).toBe(2));
  vi.advanceTimersByTime(30_000);
  expect(await found).toContainEqual(expect.objectContaining({ path: desktop.folder }));
  const answer = { error: "Downloads does not answer", parent: desktop.folder };
  expect(await Promise.all(both)).toMatchObject([answer, answer]);
  expect(silent.asked).toBe(2);
  const around = listFolder(desktop.folder);
  await vi.waitFor(() => expect(silent.asked).toBe(3));
  vi.advanceTimersByTime(1000);
  expect((await around).entries).toContainEqual(
    expect.objectContaining({ name: "Downloads", folder: true }),
  );
  vi.useRealTimers();
});

test("a file goes to a quarn once, until it changes or the quarn does", async () => {
  writeFileSync(file("Box & lid.stl"), "a box");
  full = true;
  const refused = sendPart(file("Box & lid.stl"));
  await expect(refused).rejects.toThrow("upload Box & lid.stl: 413 too large");
  full = false;
  const sent = await sendPart(file("Box & lid.stl"));
  expect(sent).toEqual({
    name: "Box & lid.stl",
    sha256: shaOf("a box"),
    size: 5,
    path: file("Box & lid.stl"),
    device: "desk",
  });
  expect(await sendPart(file("Box & lid.stl"))).toEqual(sent);
  expect(uploads).toEqual(["Box & lid.stl"]);

  writeFileSync(file("Box & lid.stl"), "a lid");
  utimesSync(file("Box & lid.stl"), 1, 1);
  await sendPart(file("Box & lid.stl"));
  await joinQuarn("second");
  await sendPart(file("Box & lid.stl"));
  expect(uploads).toHaveLength(3);
  expect(stored.get(shaOf("a lid"))).toBe("a lid");
  // Nor does the quarn have it for ever.
  stored.clear();
  await sendPart(file("Box & lid.stl"));
  expect(stored.get(shaOf("a lid"))).toBe("a lid");
});

test("a file that was cut off on its way is sent once more, also after the computer has slept", async () => {
  writeFileSync(file("Box.stl"), "a box");
  drops = 1;
  const awake = Date.now() + 3_600_000;
  server.once("request", () => vi.spyOn(Date, "now").mockReturnValue(awake));
  expect(await sendPart(file("Box.stl"))).toMatchObject({ sha256: shaOf("a box") });
  expect(stored.get(shaOf("a box"))).toBe("a box");
});

test.runIf(process.platform === "linux")("a file that cannot be sent is let go", async () => {
  const path = file("Box.stl");
  writeFileSync(path, "a box");
  const nobody = createServer().listen(0, "127.0.0.1");
  await once(nobody, "listening");
  const { port } = nobody.address() as AddressInfo;
  await once(nobody.close(), "close");
  await saveConfig({ hosting: false, server: `http://127.0.0.1:${port}`, token: "t", device: "" });
  await expect(sendPart(path)).rejects.toThrow("connection refused");
  const isOpen = () =>
    readdirSync("/proc/self/fd").some((no) => {
      const at = `/proc/self/fd/${no}`;
      return existsSync(at) && readlinkSync(at) === path;
    });
  await vi.waitFor(() => expect(isOpen()).toBe(false));
});

test("a file of another kind is refused by name", async () => {
  await expect(partBytes("/x/notes.txt")).rejects.toThrow("notes.txt is not a part quarn takes");
  await expect(sendPart("/x/all.zip")).rejects.toThrow(
    "all.zip is not a part quarn takes: it takes STL, OBJ, 3MF, STEP, AMF, glTF and FBX files",
  );
  await expect(sendFile("/x/.all.zip")).rejects.toThrow(
    ".all.zip is not a file quarn opens: it opens STL, OBJ, 3MF, STEP, AMF, glTF and FBX files, zips of them and OpenSCAD files",
  );
});

const save = (sha256: string, name = "Cube.stl") => saveBlob({} as BrowserWindow, sha256, name);

test("a stored file is saved where the person says, fetched or from the cache", async () => {
  const cube = shaOf("a cube");
  stored.set(cube, "a cube");
  expect(await save(cube)).toEqual({ path: "", error: "" });

  desktop.chosen = file("Cube.stl");
  expect(await save(cube)).toEqual({ path: desktop.chosen, error: "" });
  await cachedBlob(cube);
  await vi.waitFor(async () => expect((await blobCacheUse()).files).toBe(1));
  stored.clear();
  desktop.chosen = file("Cube again");
  expect(await save(cube)).toEqual({ path: file("Cube again.stl"), error: "" });
  desktop.chosen = file("Cube.3mf");
  expect(await save(cube, "Cube.3mf")).toEqual({ path: desktop.chosen, error: "" });
  for (const name of ["Cube.stl", "Cube again.stl"])
    expect(readFileSync(file(name), "utf8")).toBe("a cube");
});

test("a file that cannot be saved leaves what was there and says why", async () => {
  const cube = shaOf("a cube");
  stored.set(cube, "a cu");
  desktop.chosen = file("Cube.stl");
  writeFileSync(desktop.chosen, "an earlier cube");
  const failures = [await save(cube), await save(shaOf("nothing")), await save(cube.toUpperCase())];
  away = "Backup";
  failures.push(await save(cube));
  expect(failures.map(({ error }) => error)).toEqual([
    "the file did not arrive whole",
    "could not fetch the file (404)",
    "that is not a file quarn keeps",
    "On Backup, which is not connected",
  ]);
  expect(readFileSync(desktop.chosen, "utf8")).toBe("an earlier cube");
  expect(readdirSync(desktop.folder).filter((name) => name.endsWith(".tmp"))).toEqual([]);
  away = "";
  stored.set(cube, "a cube");
  mkdirSync(`${desktop.chosen}.tmp`);
  expect((await save(cube)).error).toMatch(/Cube\.stl'$/);
});
