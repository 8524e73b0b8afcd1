/*
 * Runs the blob cache against a real HTTP server on this computer and a temporary folder in place
 * of the user's data. A test sets `answers` to choose what the server sends, then reads through
 * `read` and checks the text, the number of requests in `asked`, or what lies on the disk. The
 * cache's own maps and sets live as long as the run, so what keeps the tests apart on disk is the
 * new folder for each. Writing to the disk may end after a read does, which is why several checks
 * poll with `vi.waitFor`.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import {
  createReadStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import {
  blobCacheUse,
  blobDir,
  blobFetched,
  CACHE_LIMIT,
  CACHE_MAX_AGE,
  cachedBlob,
  keptFile,
  putBlob,
  Recent,
  stale,
} from "./blob-cache";
import { Away } from "./missing-drive";

/**
 * Vitest lifts `vi.mock` above the imports, so what its factories use has to be hoisted as well.
 */
const shell = vi.hoisted(() => ({
  settings: { server: "", token: "secret", hosting: false },
  data: "",
}));
// `fetchBlob` compares settings by identity: a new object in `shell.settings` counts as a change
// of account, while setting a field of the old one does not.
vi.mock("./config", () => ({
  config: () => shell.settings,
  isHost: ({ hosting }: typeof shell.settings) => hosting,
}));
vi.mock("electron", () => ({ app: { getPath: () => shell.data } }));

const shaOf = (text: string) => createHash("sha256").update(text).digest("hex");
const CUBE = shaOf("a cube");

let asked = 0;
let answers: (sha: string) => { status?: number; headers?: Record<string, string>; body: string };
const server = createServer((request, response) => {
  // Counted before `answers` is called, so that a test can tell the first request by `asked ===
  // 1`.
  asked++;
  const { status = 200, headers, body } = answers(request.url?.slice("/blobs/".length) ?? "");
  // The request has to be drained, or its `end` would not come and nothing would be answered.
  request.resume().once("end", () => response.writeHead(status, headers).end(body));
});

beforeAll(async () => {
  await once(server.listen(0, "127.0.0.1"), "listening");
});
beforeEach(() => {
  shell.data = mkdtempSync(join(tmpdir(), "quarn-blobs-"));
  const { port } = server.address() as AddressInfo;
  shell.settings = { server: `http://127.0.0.1:${port}`, token: "secret", hosting: false };
  asked = 0;
  answers = () => ({ body: "a cube" });
  // Vitest runs a function returned from here after the test.
  return () => rmSync(shell.data, { recursive: true });
});
afterAll(() => {
  server.close();
});

/** As a page reads a file: from where it is sent to, if it is. */
async function read(sha = CUBE): Promise<string> {
  const answer = await cachedBlob(sha);
  const kept = answer.headers.get("Location");
  // A kept file comes as a redirect without a body. If `keptFile` does not know the address, the
  // read throws and the test fails.
  return kept ? readFileSync(keptFile(kept) ?? "", "utf8") : answer.text();
}

test("a file is fetched once, however many ask for it and however often", async () => {
  expect(await Promise.all([read(), read()])).toEqual(["a cube", "a cube"]);
  // The file may still be on its way to the disk here; its promise stays in `fetching` until the
  // write is over.
  expect(await read()).toBe("a cube");
  expect(asked).toBe(1);
  await vi.waitFor(async () => expect(await blobCacheUse()).toEqual({ bytes: 6, files: 1 }));
  expect(await read()).toBe("a cube");
  expect(asked).toBe(1);

  // Another token leads to another folder, where the file is not kept yet.
  shell.settings = { ...shell.settings, token: "another quarn's" };
  await read();
  expect(asked).toBe(2);
});

test("it is known how much of a file has come", async () => {
  // Three of the six announced bytes come and the reader waits for the rest: 3 / 6 = 0.5.
  const part = { headers: { "Content-Length": "6" }, body: "a c" };
  answers = () => part;
  const reading = read();
  await vi.waitFor(() => expect(blobFetched(CUBE)).toBe(0.5));
  // `carried` takes the cut for a dropped connection and asks again after a second, by when the
  // whole text is served.
  server.closeAllConnections();
  answers = () => ({ body: "a cube" });
  expect(await reading).toBe("a cube");
  await vi.waitFor(() => expect(blobFetched(CUBE)).toBe(0));
});

test("a hosting computer keeps files in memory and not on disk", async () => {
  // Memory goes by hash alone, without the quarn, so the count of one also needs that no earlier
  // test has hosted this file.
  shell.settings.hosting = true;
  await read();
  await read();
  expect([asked, existsSync(blobDir())]).toEqual([1, false]);
});

test("bytes that are not the file's are refused and asked for again", async () => {
  // A failed fetch leaves `fetching` too, so the next read starts a new one instead of getting the
  // old failure.
  answers = () => ({ body: "a cu" });
  await expect(read()).rejects.toThrow(`file ${CUBE.slice(0, 8)} did not arrive whole`);
  answers = () => ({ status: 404, body: "" });
  await expect(read()).rejects.toThrow(`file ${CUBE.slice(0, 8)}: 404`);
  answers = () => ({ body: "a cube" });
  expect(await read()).toBe("a cube");
});

test("a file whose connection was lost on the way is asked for again", async () => {
  answers = () => {
    if (asked === 1) server.closeAllConnections();
    return { body: "a cube" };
  };
  expect(await read()).toBe("a cube");
});

test("a file that is gone before it could be sent ends nothing but its sending", async () => {
  shell.settings.server = "";
  const file = createReadStream(join(shell.data, "gone"));
  // `putOnce` listens for the stream's errors before it calls the server, so the upload fails with
  // the server's reason and not with that of the missing file.
  await expect(putBlob(CUBE, "gone", () => file)).rejects.toThrow("not connected to a server");
  // Were its failure heard by nobody, that would end the whole run.
  await vi.waitFor(() => expect(file.closed).toBe(true));
});

test("a kept file that was cut off is fetched anew", async () => {
  const folder = join(blobDir(), CUBE.slice(0, 2));
  mkdirSync(folder, { recursive: true });
  // This run has not written that path, so it is not in `whole`; `cachedPath` hashes the file and
  // finds another hash.
  writeFileSync(join(folder, CUBE), "a cu");
  expect(await read()).toBe("a cube");
  await vi.waitFor(() => expect(readFileSync(join(folder, CUBE), "utf8")).toBe("a cube"));
});

test("pages reach no other file of this computer", () => {
  writeFileSync(join(shell.data, "config.json"), "a secret");
  // The first address has the right form but names a path that was not found whole; the second
  // does not fit the pattern.
  for (const address of [`kept://files/${"a".repeat(64)}/${CUBE}`, "kept://files/../config.json"]) {
    expect(keptFile(address)).toBeUndefined();
  }
});

test("a file is shown even when the disk cannot keep it", async () => {
  // A file with the folder's name makes the write fail, which `fetchOnce` keeps from the reader.
  writeFileSync(join(shell.data, "blobs"), "in the way of the folder");
  expect(await read()).toBe("a cube");
});

test("a file fetched from one quarn is not kept for the next", async () => {
  answers = () => {
    // The bytes pass the hash check, but the settings are no longer the object taken before the
    // request. That fails ahead of `keep`, hence the empty folder.
    shell.settings = { ...shell.settings, token: "another quarn's" };
    return { body: "a cube" };
  };
  await expect(read()).rejects.toThrow("The account changed while fetching this file.");
  expect(readdirSync(shell.data)).toEqual([]);
});

test("a drive that is not connected is named to whoever asks for its file", async () => {
  const drive = "Fotos <ü> & 写真";
  // Header values carry one byte per character, so the UTF-8 bytes of the name travel as Latin-1
  // letters.
  answers = () => ({
    status: 503,
    headers: { "X-Quarn-Away": Buffer.from(drive).toString("latin1") },
    body: "",
  });
  await expect(cachedBlob(CUBE)).rejects.toEqual(new Away(drive));
});

test("memory keeps what was read last, and nothing large", () => {
  const files = new Recent(10, 4);
  const put = (...names: string[]) => {
    for (const name of names) files.put(name, new Uint8Array(4));
  };
  // `a` and `b` use 8 of 10 bytes. Reading `a` makes `b` the oldest, so when `c` brings the total
  // to 12, `b` goes and 8 remain. Five bytes are too many for one file and do not enter.
  put("a", "b");
  files.get("a");
  put("c");
  files.put("large", new Uint8Array(5));
  expect(["a", "b", "c", "large"].filter((name) => files.get(name))).toEqual(["a", "c"]);
});

test("unused files go after 30 days, and the least recently used when there are too many", () => {
  const now = Date.now();
  const file = (path: string, part: number, age: number) => {
    return { path, size: CACHE_LIMIT * part, used: now - age };
  };
  const files = [
    file("just used", 0.5, 0),
    file("used yesterday", 0.5, 1000),
    file("used before", 0.25, 2000),
    file("forgotten", 0, CACHE_MAX_AGE + 1),
  ];
  // `forgotten` goes by age, though it has no size. The others fill 1.25 of the limit; the oldest
  // of them covers the 0.25 that is over, and the rest stay.
  expect(stale(files, now).map(({ path }) => path)).toEqual(["forgotten", "used before"]);
  // Two halves fill the limit exactly, and nothing is over.
  expect(stale(files.slice(0, 2), now)).toEqual([]);
});
