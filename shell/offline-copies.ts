import { readdir, readFile, rm, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import type { Copies, KeptCopy } from "../bridge/records";
import { type Config, config, isConfigured, isHost } from "./config";
import { inTurn, replaceNow } from "./files";
import { userFile } from "./installation";
import { quarnKey } from "./quarn-key";
import { clock } from "./surroundings";

/** The lists that pages keep on disk, so that they show something before the server answers. */

const SUFFIX = ".pb";
const LARGEST = 64 * 1024 * 1024;
const KEY = /^[a-z]+([/-][a-z]+)*$/;

/** Whose copies the pages may use: empty while the computer uses no quarn. */
export function ownerOf(settings: Config): string {
  if (isHost(settings)) return "this-computer";
  return isConfigured(settings) ? quarnKey(settings) : "";
}

/** The tokens of the quarns whose copies pages were given: one that has moved since is the same. */
const tokens = new Map<unknown, string>();

const folderOf = (owner: string) => userFile("copies", owner);
const fileOf = (owner: string, key: string) =>
  join(folderOf(owner), key.replaceAll("/", ".") + SUFFIX);

export async function copies(): Promise<Copies> {
  const owner = ownerOf(config());
  if (!owner) return { owner, lists: {} };
  tokens.set(owner, config().token);
  const names = await readdir(folderOf(owner)).catch(() => []);
  const found = await Promise.all(
    names
      .filter((name) => name.endsWith(SUFFIX))
      .map(async (name): Promise<[string, KeptCopy][]> => {
        const path = join(folderOf(owner), name);
        try {
          const [{ mtimeMs }, bytes] = await Promise.all([stat(path), readFile(path)]);
          return [[name.slice(0, -SUFFIX.length).replaceAll(".", "/"), { at: mtimeMs, bytes }]];
        } catch {
          return [];
        }
      }),
  );
  return { owner, lists: Object.fromEntries(found.flat()) };
}

/**
 * Keeps a copy, or without bytes notes that the kept one is still current. A page that still shows
 * an earlier quarn writes nothing.
 */
export async function keepCopy(owner: unknown, key: unknown, bytes?: unknown): Promise<void> {
  const current = ownerOf(config());
  const hasMoved = !isHost(config()) && tokens.get(owner) === config().token;
  const isTheirs = owner === current || hasMoved;
  if (!current || !isTheirs || typeof key !== "string" || !KEY.test(key)) return;
  const file = fileOf(current, key);
  const content = viewOf(bytes);
  const change = async () => {
    const now = clock.now() / 1000;
    if (bytes === undefined || bytes === null) await utimes(file, now, now);
    else if (content) await write(file, content);
  };
  // Without it the next start begins empty.
  await inTurn(change).catch(() => {});
}

/** Keeps a list. An earlier one that stayed would soon pass for one that could not be kept. */
async function write(file: string, content: Uint8Array) {
  try {
    if (content.length <= LARGEST) return await replaceNow(file, content);
  } catch {
    // The disk takes no more.
  }
  await rm(file, { force: true });
}

function viewOf(bytes: unknown): Uint8Array | undefined {
  if (bytes instanceof ArrayBuffer) return new Uint8Array(bytes);
  return ArrayBuffer.isView(bytes)
    ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    : undefined;
}

/** Deletes all copies of an owner, also those still waiting to be written. */
export const forgetCopies = (owner: string): Promise<void> =>
  inTurn(() => rm(folderOf(owner), { recursive: true, force: true }));
