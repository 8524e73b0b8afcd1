import { createReadStream } from "node:fs";
import { readdir, readFile, realpath, stat } from "node:fs/promises";
import { userInfo } from "node:os";
import { basename, dirname, join } from "node:path";
import { app } from "electron";
import { isOpenable, isPartFile, PART_KINDS } from "../bridge/file-names";
import type { Bytes, FolderEntry, FolderListing, Place, UploadResult } from "../bridge/records";
import { isStored, putBlob } from "./blob-cache";
import { config } from "./config";
import { messageOf } from "./forwarding/network-errors";
import { hashOf } from "./hash-file";
import { patiently } from "./patiently";
import { quarnKey } from "./quarn-key";
import { surroundings } from "./surroundings";
import { usualFolder } from "./usual-folder";

const MIB = 1024 * 1024;
/** The largest part that is handed to a page to be drawn. */
const MAX_PART = 512 * MIB;

/** In small pieces, of which fewer bytes pile up before they are cleared away. */
const SENT_BY = { highWaterMark: 32 * 1024 };

/** How long what is opened may take to answer: a drive whose disks were asleep wakes them first. */
const OPENED_MS = 30_000;
/** How long a list waits for one place or folder in it. */
const LISTED_MS = 1000;

const isHidden = (name: string) => name.startsWith(".");
const isShown = (name: string) => !isHidden(name);
const isPart = (name: string) => !isHidden(name) && isPartFile(name);

const details = (path: string) => stat(path).catch(() => undefined);

const silent = (path: string) => `${basename(path) || path} does not answer`;

/** Looks at a file that is opened, whose drive may be gone since it was listed. */
const lookAt = patiently(
  (path) => stat(path),
  OPENED_MS,
  (path) => {
    throw new Error(silent(path));
  },
);

/** The real path of a folder; empty for anything else. Whoever opens a silent one is told. */
const folderAt = patiently(
  async (path) => ((await details(path))?.isDirectory() ? realpath(path).catch(() => "") : ""),
  LISTED_MS,
  (path) => path,
);

/** The folders where parts are likely to lie, then the drives. */
export async function places(): Promise<Place[]> {
  const all: Place[] = [
    { name: "Downloads", path: usualFolder("Downloads"), icon: "arrow.down.to.line" },
    { name: "Desktop", path: usualFolder("Desktop"), icon: "folder" },
    { name: "Documents", path: usualFolder("Documents"), icon: "doc" },
    { name: "Home", path: app.getPath("home"), icon: "person" },
    ...(await drives()),
  ];
  const found = await Promise.all(all.map(({ path }) => folderAt(path)));
  // The start-up disk has an entry of its own among the drives that leads back to the root.
  return all.filter(({ icon }, index) => found[index] && (found[index] !== "/" || icon !== DRIVE));
}

const DRIVE = "externaldrive";

async function drives(): Promise<Place[]> {
  const folders = {
    darwin: () => ["/Volumes"],
    linux: () => [join("/media", userInfo().username), "/mnt"],
  }[surroundings.platform as string];
  const lists = await Promise.all(
    (folders?.() ?? []).map(async (folder) => {
      const names = await readdir(folder).catch(() => []);
      return names.filter(isShown).map((name) => ({ name, path: join(folder, name), icon: DRIVE }));
    }),
  );
  return lists.flat();
}

/** The folders and parts of a folder. */
export const listFolder = patiently(read, OPENED_MS, (path) =>
  listingOf(path, { error: silent(path) }),
);

function listingOf(path: string, found: Partial<FolderListing>): FolderListing {
  const parent = dirname(path);
  const top = parent === path ? "" : parent;
  return { path, real: path, parent: top, entries: [], error: "", ...found };
}

async function read(path: string): Promise<FolderListing> {
  try {
    const real = await realpath(path);
    const files = await readdir(path, { withFileTypes: true });
    // A folder may hold thousands of files that are no parts: of those nothing more is asked.
    const shown = files.filter((file) => (file.isFile() ? isPart : isShown)(file.name));
    const found = await Promise.all(
      shown.map((file) => (file.isFile() ? entryOf : entryBeyond)(join(path, file.name))),
    );
    const entries = found.filter((entry) => entry !== undefined).sort(inOrder());
    return listingOf(path, { real, entries });
  } catch (failure) {
    return listingOf(path, { error: messageOf(failure) });
  }
}

async function entryOf(path: string): Promise<FolderEntry | undefined> {
  const name = basename(path);
  const found = await details(path);
  const isFolder = found?.isDirectory() ?? false;
  if (!found || !(isFolder || (found.isFile() && isPart(name)))) return undefined;
  const size = isFolder ? 0 : found.size;
  return { name, path, folder: isFolder, size, modified: found.mtimeMs };
}

/** Folders and links may lead to another drive, which need not answer: its name says what it may be. */
const entryBeyond = patiently(entryOf, LISTED_MS, (path) => {
  const name = basename(path);
  return { name, path, folder: !isPart(name), size: 0, modified: 0 };
});

/** Folders by name, then files, the newest first. */
function inOrder() {
  // The rules take long to load, so no start does it.
  const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
  return (a: FolderEntry, b: FolderEntry): number => {
    if (a.folder !== b.folder) return a.folder ? -1 : 1;
    return a.folder ? compare(a.name, b.name) : b.modified - a.modified;
  };
}

export async function partBytes(path: string): Promise<Bytes> {
  const name = basename(path);
  if (!isPart(name)) throw new Error(`${name} is not a part quarn takes`);
  if ((await lookAt(path)).size > MAX_PART) throw new Error(`${name} is too big to draw`);
  return readFile(path);
}

export async function sendPart(path: string): Promise<UploadResult> {
  const name = basename(path);
  if (!isPart(name))
    throw new Error(`${name} is not a part quarn takes: it takes ${PART_KINDS} files`);
  return upload(path, name, path);
}

export async function sendFile(path: string): Promise<UploadResult> {
  const name = basename(path);
  if (isHidden(name) || !isOpenable(name)) {
    const kinds = `${PART_KINDS} files, zips of them and OpenSCAD files`;
    throw new Error(`${name} is not a file quarn opens: it opens ${kinds}`);
  }
  return upload(path, name, path);
}

/** The hashes of files that a quarn was sent in this run, by the quarn and the file's state. */
const sent = new Map<string, string>();

/** Sends a file under a name of its own; `at` is where the person has it. */
export async function upload(path: string, name: string, at: string): Promise<UploadResult> {
  const { size, mtimeMs } = await lookAt(path);
  // Asked anew after the hashing, during which this computer may have joined another quarn.
  const key = () => [quarnKey(config()), size, mtimeMs, path].join(" ");
  let sha256 = sent.get(key());
  if (!sha256 || !(await isStored(sha256))) {
    sha256 = await hashOf(path);
    const receiver = key();
    await putBlob(sha256, name, () => createReadStream(path, SENT_BY));
    sent.set(receiver, sha256);
  }
  return { name, sha256, size, path: at, device: config().device };
}
