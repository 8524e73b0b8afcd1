import { readdir, realpath, stat } from "node:fs/promises";
import { userInfo } from "node:os";
import { basename, dirname, join } from "node:path";
import { app } from "electron";
import { isOpenable, isPartFile, PART_KINDS } from "../bridge/file-names";
import type { Bytes, FolderEntry, FolderListing, Place, UploadResult } from "../bridge/records";
import { isStored, putBlob } from "./blob-cache";
import { config } from "./config";
import { messageOf } from "./forwarding/network-errors";
import { networkDrive, stepsAt } from "./network-drives";
import { quarnKey } from "./quarn-key";
import { bytesOf, hashOf, piecesOf } from "./read-file";
import { surroundings } from "./surroundings";
import { usualFolder } from "./usual-folder";

const MIB = 1024 * 1024;
/** The largest part that is handed to a page to be drawn. */
const MAX_PART = 512 * MIB;

const isHidden = (name: string) => name.startsWith(".");
const isShown = (name: string) => !isHidden(name);
const isPart = (name: string) => !isHidden(name) && isPartFile(name);

const details = (path: string) => stat(path).catch(() => undefined);

/** Whoever opens a folder of the network is told whether it answers: all others need not wait for it. */
const isFolder = async (path: string) =>
  networkDrive(path) !== undefined || ((await details(path))?.isDirectory() ?? false);

/** The folders where parts are likely to lie, then the drives. */
export async function places(): Promise<Place[]> {
  const all: Place[] = [
    { name: "Downloads", path: usualFolder("Downloads"), icon: "arrow.down.to.line" },
    { name: "Desktop", path: usualFolder("Desktop"), icon: "folder" },
    { name: "Documents", path: usualFolder("Documents"), icon: "doc" },
    { name: "Home", path: app.getPath("home"), icon: "person" },
    ...(await drives()),
  ];
  const found = await Promise.all(all.map(({ path }) => isFolder(path)));
  return all.filter((_, index) => found[index]);
}

async function drives(): Promise<Place[]> {
  const folders = {
    darwin: () => ["/Volumes"],
    linux: () => [join("/media", userInfo().username), "/mnt"],
  }[surroundings.platform as string];
  const lists = await Promise.all(
    (folders?.() ?? []).map(async (folder) => {
      const names = await readdir(folder).catch(() => []);
      return names.filter((name) => !isHidden(name)).map((name) => join(folder, name));
    }),
  );
  const paths = lists.flat();
  // The start-up disk has an entry of its own that leads back to the root.
  const real = await Promise.all(
    paths.map((path) => networkDrive(path) ?? realpath(path).catch(() => "/")),
  );
  return paths
    .filter((_, index) => real[index] !== "/")
    .map((path) => ({ name: basename(path), path, icon: "externaldrive" }));
}

/** The folders and parts of a folder. */
export async function listFolder(path: string): Promise<FolderListing> {
  const parent = dirname(path);
  const top = parent === path ? "" : parent;
  const listing = { path, real: path, parent: top, entries: [], error: "" };
  const take = stepsAt(path);
  try {
    const real = await take(() => realpath(path));
    const files = await take(() => readdir(path, { withFileTypes: true }));
    // A folder may hold thousands of files that are no parts: of those nothing more is asked.
    const shown = files.filter((file) => (file.isFile() ? isPart : isShown)(file.name));
    const drive = networkDrive(path);
    const entries = await Promise.all(
      shown.map((file) => {
        const at = join(path, file.name);
        // Only folders and links lead to yet another drive, which is looked at once they are opened.
        return file.isFile() || networkDrive(at) === drive
          ? take(() => entryOf(at))
          : { name: file.name, path: at, folder: true, size: 0, modified: 0 };
      }),
    );
    return {
      ...listing,
      real,
      entries: entries.filter((entry) => entry !== undefined).sort(inOrder()),
    };
  } catch (failure) {
    return { ...listing, error: messageOf(failure) };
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
  const { size } = await stepsAt(path)(() => stat(path));
  if (size > MAX_PART) throw new Error(`${name} is too big to draw`);
  return bytesOf(path, size);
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
  const { size, mtimeMs } = await stepsAt(path)(() => stat(path));
  // Asked anew after the hashing, during which this computer may have joined another quarn.
  const key = () => [quarnKey(config()), size, mtimeMs, path].join(" ");
  let sha256 = sent.get(key());
  if (!sha256 || !(await isStored(sha256))) {
    sha256 = await hashOf(path);
    const receiver = key();
    await putBlob(sha256, name, () => piecesOf(path));
    sent.set(receiver, sha256);
  }
  return { name, sha256, size, path: at, device: config().device };
}
