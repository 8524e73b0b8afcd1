import { randomUUID } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Quarn } from "../quarn";
import { markIn } from "../settings/file-folders";
import { replaceFile } from "./replace-file";

/** Stands in place of a mark for good once two have met. */
const SHARED = "shared";

/** Older ones lie in no folder any more. */
const MARKS_KEPT = 100;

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
  try {
    await writeFile(fresh, mark, { mode: 0o600, flush: true });
    await rename(fresh, path);
  } finally {
    // One that found no room would stay.
    await rm(fresh, { force: true });
  }
}

/** Beside the records: a person may put back an earlier copy of those, which knows less. */
const listIn = ({ folder }: Quarn) => join(folder, "marks");

/** The marks that this program left. */
function marksOf(quarn: Quarn): string[] {
  const list = listIn(quarn);
  return existsSync(list) ? readFileSync(list, "utf8").split("\n") : [];
}

/** Whether others need the files in a folder too: the last mark there is theirs. */
export async function isShared(quarn: Quarn, folder: string): Promise<boolean> {
  const mark = await markOf(folder);
  return mark !== "" && !marksOf(quarn).includes(mark);
}

/**
 * Whether no other program keeps its files in the same folder. A copy of a quarn's data, such as on a
 * person's next computer, goes on with the folder that was chosen for the files, and from then on
 * neither knows what the other needs. So each leaves a mark there, and knows those of its own.
 */
export async function isAlone(quarn: Quarn): Promise<boolean> {
  const { folder, own } = quarn.blobs;
  if (folder === own) return true;
  if (await isShared(quarn, folder)) {
    await leave(folder, SHARED);
    return false;
  }
  const next = randomUUID();
  // When the program ends in between, the one before is still there.
  replaceFile(listIn(quarn), [...marksOf(quarn), next].slice(-MARKS_KEPT).join("\n"));
  await leave(folder, next);
  return true;
}
