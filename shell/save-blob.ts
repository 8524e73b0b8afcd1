/*
 * Asks where a stored file should go and puts it there, from the file cache when that has a copy,
 * else from the server. Both ways write through putInPlace. A failed copy or download comes back
 * as words in the result, not as a rejection; when no place is chosen, path and error are both
 * empty.
 */
import { copyFile } from "node:fs/promises";
import { basename, extname } from "node:path";
import type { BrowserWindow } from "electron";
import type { SavedBlob } from "../bridge/records";
import { blobDir, cachedPath } from "./blob-cache";
import { config, isHost } from "./config";
import { askWhere } from "./dialogs";
import { discard } from "./discard";
import { putInPlace } from "./files";
import { messageOf } from "./forwarding/network-errors";
import { serverFetch } from "./forwarding/server-fetch";
import { awayFrom } from "./missing-drive";
import { saveBody } from "./save-body";

/** Saves a stored file where the person says, asked over the given window. */
export async function saveBlob(
  window: BrowserWindow,
  sha256: string,
  name: string,
): Promise<SavedBlob> {
  // The hash goes into the cache lookup and the server's path, so nothing but 64 lower-case hex
  // digits gets further.
  if (!/^[0-9a-f]{64}$/.test(sha256)) return { path: "", error: "that is not a file quarn keeps" };

  // "part.stl" gives a filter named STL for "stl"; a name without an extension gives no filter.
  const extension = extname(name).slice(1);
  const filters = extension ? [{ name: extension.toUpperCase(), extensions: [extension] }] : [];
  const filePath = await askWhere(window, basename(name), filters);
  if (!filePath) return { path: "", error: "" };

  try {
    if (!(await copyKept(sha256, filePath))) await fetchTo(sha256, filePath);
    return { path: filePath, error: "" };
  } catch (failure) {
    return { path: "", error: messageOf(failure) };
  }
}

/** Whether the file cache had the file and it could be copied. */
async function copyKept(sha256: string, path: string): Promise<boolean> {
  // A computer that is the host itself skips the cache.
  const kept = isHost(config()) ? undefined : await cachedPath(blobDir(), sha256);
  if (!kept) return false;
  return putInPlace(path, (unfinished) => copyFile(kept, unfinished)).then(
    () => true,
    () => false,
  );
}

async function fetchTo(sha256: string, path: string) {
  const answer = await serverFetch(`/blobs/${sha256}`);
  if (answer.ok && answer.body) return saveBody(answer, sha256, path);
  // An ok answer without a body ends here too.
  discard(answer);
  throw awayFrom(answer) ?? new Error(`could not fetch the file (${answer.status})`);
}
