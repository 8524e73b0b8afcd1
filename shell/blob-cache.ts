import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readdir, rm, stat, utimes } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Readable } from "node:stream";
import type { Bytes, CacheUse } from "../bridge/records";
import { config, isHost } from "./config";
import { discard } from "./discard";
import { replaceNow } from "./files";
import { serverFetch } from "./forwarding/server-fetch";
import { hashOf } from "./hash-file";
import { userFile } from "./installation";
import { awayFrom } from "./missing-drive";
import { troubleOf } from "./network-trouble";
import { quarnKey } from "./quarn-key";
import { clock } from "./surroundings";

const MIB = 1024 * 1024;
const DAY = 24 * 60 * 60 * 1000;
export const CACHE_LIMIT = 1024 * MIB;
export const CACHE_MAX_AGE = 30 * DAY;
const MAINTAIN_EVERY = 10 * 60 * 1000;

/** Files by hash, the least recently used first. */
export class Recent {
  readonly #files = new Map<string, Bytes>();
  #total = 0;

  constructor(
    readonly limit = 64 * MIB,
    readonly largest = 8 * MIB,
  ) {}

  get(sha: string): Bytes | undefined {
    const bytes = this.#files.get(sha);
    if (bytes) {
      this.#files.delete(sha);
      this.#files.set(sha, bytes);
    }
    return bytes;
  }

  put(sha: string, bytes: Bytes) {
    if (bytes.length > this.largest || this.#files.has(sha)) return;
    this.#files.set(sha, bytes);
    this.#total += bytes.length;
    for (const [oldest, { length }] of this.#files) {
      if (this.#total <= this.limit) break;
      this.#files.delete(oldest);
      this.#total -= length;
    }
  }
}

const recent = new Recent();
const fetching = new Map<string, Promise<Bytes>>();
/** How much of the files being fetched has come, by their hashes. */
const shares = new Map<string, number>();
/** The paths of files that were found whole, or written, in this run. */
const whole = new Set<string>();
let maintained = Number.NEGATIVE_INFINITY;

/** The disk folder of the current quarn. */
export const blobDir = () => userFile("blobs", quarnKey(config()));

const fileOf = (folder: string, sha: string) => join(folder, sha.slice(0, 2), sha);

/** Where the folder holds the file, if it holds all of it: a disk may lose a part of what it has. */
export async function cachedPath(folder: string, sha: string): Promise<string | undefined> {
  const path = fileOf(folder, sha);
  if (!whole.has(path)) {
    if ((await hashOf(path).catch(() => "")) !== sha) return undefined;
    whole.add(path);
  }
  return path;
}

export async function cachedBlob(sha: string): Promise<Response> {
  maintain();
  const headers = {
    "Content-Type": "application/octet-stream",
    "Cache-Control": "private, max-age=31536000, immutable",
  };
  const isHosting = isHost(config());
  const kept = isHosting ? undefined : await keptAddress(sha);
  if (kept) return new Response(null, { status: 302, headers: { ...headers, Location: kept } });
  const bytes = (isHosting && recent.get(sha)) || (await fetchOnce(sha));
  return new Response(bytes as BodyInit, { headers });
}

/**
 * The scheme at which pages read kept files: what we answer ourselves reaches them in small pieces,
 * and takes twice as long.
 */
export const KEPT = "kept";

async function keptAddress(sha: string): Promise<string | undefined> {
  const folder = blobDir();
  const path = await cachedPath(folder, sha);
  if (!path || !existsSync(path)) return undefined;
  const now = clock.now() / 1000;
  utimes(path, now, now).catch(() => {});
  return `${KEPT}://files/${basename(folder)}/${sha}`;
}

/** The file that such an address names, if it was found whole. */
export function keptFile(address: string): string | undefined {
  const [, quarn = "", sha = ""] =
    /^\w+:\/\/files\/([0-9a-f]{64})\/([0-9a-f]{64})$/.exec(address) ?? [];
  const path = fileOf(userFile("blobs", quarn), sha);
  return whole.has(path) ? path : undefined;
}

/** However many ask for a missing file at once, the server is asked for it once. */
function fetchOnce(sha: string): Promise<Bytes> {
  const path = fileOf(blobDir(), sha);
  const before = fetching.get(path);
  if (before) return before;
  const bytes = carried(() => fetchBlob(sha));
  fetching.set(path, bytes);
  // Whoever looks at it need not wait for the disk; with a full one it is still good to look at.
  bytes
    .then((content) => keep(sha, path, content))
    .catch(() => {})
    .finally(() => {
      fetching.delete(path);
      shares.delete(sha);
    });
  return bytes;
}

export const blobFetched = (sha: string): number => shares.get(sha) ?? 0;

async function keep(sha: string, path: string, bytes: Bytes) {
  if (isHost(config())) return recent.put(sha, bytes);
  await replaceNow(path, bytes);
  whole.add(path);
}

async function fetchBlob(sha: string): Promise<Bytes> {
  const settings = config();
  const name = `file ${sha.slice(0, 8)}`;
  const answer = await serverFetch(`/blobs/${sha}`);
  if (!answer.ok) {
    discard(answer);
    throw awayFrom(answer) ?? new Error(`${name}: ${answer.status}`);
  }
  const size = Number(answer.headers.get("Content-Length"));
  const hash = createHash("sha256");
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of answer.body ?? []) {
    hash.update(chunk);
    chunks.push(chunk);
    length += chunk.length;
    if (size > 0) shares.set(sha, length / size);
  }
  if (hash.digest("hex") !== sha) throw new Error(`${name} did not arrive whole`);
  if (config() !== settings) throw new Error("The account changed while fetching this file.");
  return Buffer.concat(chunks);
}

interface Kept {
  path: string;
  size: number;
  /** When it was last used. */
  used: number;
}

async function list(folder: string): Promise<Kept[]> {
  const subfolders = await readdir(folder).catch(() => []);
  const lists = await Promise.all(
    subfolders.map(async (subfolder) => {
      const names = await readdir(join(folder, subfolder)).catch(() => []);
      return Promise.all(
        names
          .filter((name) => name.length === 64)
          .map(async (name) => {
            const path = join(folder, subfolder, name);
            const found = await stat(path).catch(() => undefined);
            return found?.isFile() ? [{ path, size: found.size, used: found.mtimeMs }] : [];
          }),
      );
    }),
  );
  return lists.flat(2);
}

export async function blobCacheUse(): Promise<CacheUse> {
  const files = await list(blobDir());
  return { bytes: files.reduce((sum, { size }) => sum + size, 0), files: files.length };
}

/** What has to go: everything unused for too long, then the least recently used over the limit. */
export function stale(files: Kept[], now: number): Kept[] {
  const old = files.filter(({ used }) => now - used > CACHE_MAX_AGE);
  const others = files
    .filter(({ used }) => now - used <= CACHE_MAX_AGE)
    .sort((a, b) => a.used - b.used);
  let over = others.reduce((sum, { size }) => sum + size, 0) - CACHE_LIMIT;
  const least = others.filter(({ size }) => {
    if (over <= 0) return false;
    over -= size;
    return true;
  });
  return [...old, ...least];
}

async function trim(folder: string) {
  const files = await list(folder);
  await Promise.all(stale(files, clock.now()).map(({ path }) => rm(path, { force: true })));
}

function maintain() {
  const now = clock.elapsed();
  if (now - maintained < MAINTAIN_EVERY) return;
  maintained = now;
  // A hosting computer has the files themselves.
  const done = isHost(config()) ? forgetBlobs(quarnKey(config())) : trim(blobDir());
  done.catch(() => {});
}

/** Deletes what is kept of a quarn's files. */
export const forgetBlobs = (quarn: string): Promise<void> =>
  rm(userFile("blobs", quarn), { recursive: true, force: true });

/** As long as pages go on asking a server that drops their calls. */
const MEND_MS = 180_000;
const AGAIN_MS = 1000;

/** Moves a file to or from the server: once more when that went meanwhile, as soon as it is back. */
async function carried<T>(move: () => Promise<T>): Promise<T> {
  const { token } = config();
  let cutOffAt: number | undefined;
  for (;;) {
    try {
      return await move();
    } catch (failure) {
      const trouble = troubleOf(failure);
      if (trouble === "dropped") cutOffAt ??= clock.elapsed();
      if (!trouble || cutOffAt === undefined || clock.elapsed() - cutOffAt > MEND_MS) throw failure;
      await new Promise<void>((go) => clock.setTimeout(go, AGAIN_MS));
      // The same one may serve elsewhere by then.
      if (config().token !== token) throw failure;
    }
  }
}

/** Whether the server still has a file that it was sent: what nobody used for long is gone. */
export const isStored = (sha: string): Promise<boolean> =>
  carried(async () => {
    const answer = await serverFetch(`/blobs/${sha}`, { method: "HEAD" });
    discard(answer);
    return answer.status !== 404;
  });

/** Uploads a file, which `body` opens to be sent while it is read. */
export const putBlob = (sha: string, name: string, body: () => Readable) =>
  carried(() => putOnce(sha, name, body()));

async function putOnce(sha: string, name: string, body: Readable) {
  // Whoever reads it is told; nobody does when there is no server to send it to.
  body.on("error", () => {});
  try {
    const answer = await serverFetch(`/blobs/${sha}?kind=part&name=${encodeURIComponent(name)}`, {
      method: "PUT",
      headers: { "Content-Type": "application/octet-stream" },
      body,
    });
    const text = await answer.text();
    if (!answer.ok) throw new Error(`upload ${name}: ${answer.status} ${text.trim()}`);
  } finally {
    // The HTTP client leaves a file open that it could not send.
    body.destroy();
  }
}
