import { randomUUID } from "node:crypto";
import { readFile, rename, writeFile } from "node:fs/promises";
import type { Quarn } from "../quarn";
import { markIn } from "../settings/file-folders";

/** Stands in place of a mark for good once two have met. */
const SHARED = "shared";

async function markOf(folder: string): Promise<string> {
  return readFile(markIn(folder), "utf8").catch((error: NodeJS.ErrnoException) => {
    if (error.code !== "ENOENT") throw error;
    return "";
  });
}

async function leave(folder: string, mark: string): Promise<void> {
  const path = markIn(folder);
  // Another may leave its own at the same moment.
  const fresh = `${path}.${randomUUID()}`;
  await writeFile(fresh, mark, { mode: 0o600, flush: true });
  await rename(fresh, path);
}

/** Whether others are known to need the files in a folder too. */
export const isShared = async (folder: string) => (await markOf(folder)) === SHARED;

/**
 * Whether no other program keeps its files in the same folder. A copy of a quarn's data, such as on a
 * person's next computer, goes on with the folder that was chosen for the files, and from then on
 * neither knows what the other needs. So each leaves a mark there, and knows those of its own.
 */
export async function isAlone(quarn: Quarn): Promise<boolean> {
  const { blobs, records } = quarn;
  const { folder } = blobs;
  if (folder === blobs.own) return true;
  const own = quarn.note<string[]>("marks at the files", []);
  const mark = await markOf(folder);
  if (mark && !own.value.includes(mark)) {
    await leave(folder, SHARED);
    return false;
  }
  const next = randomUUID();
  // When the program ends in between, the one before is still there.
  own.value = [mark, next];
  await records.kept();
  await leave(folder, next);
  return true;
}
