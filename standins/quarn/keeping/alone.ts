import { randomUUID } from "node:crypto";
import type { Quarn } from "../quarn";
import { claim, ownerOf } from "../settings/file-folders";

/** Stands in place of a mark for good once two have met. */
const SHARED = "shared";

/** Whether others are known to need the files in a folder too. */
export const isShared = (folder: string) => ownerOf(folder).mark === SHARED;

/**
 * Whether no other program keeps its files in the same folder. A copy of a quarn's data, such as on a
 * person's next computer, goes on with the folder that was chosen for the files, and from then on
 * neither knows what the other needs. So each leaves a mark there, and knows those of its own.
 */
export async function isAlone(quarn: Quarn): Promise<boolean> {
  const { blobs, identity, records } = quarn;
  if (blobs.folder === blobs.own) return true;
  const own = quarn.note<unknown[]>("marks at the files", []);
  const { mark } = ownerOf(blobs.folder);
  if (mark && !own.value.includes(mark)) {
    claim(blobs.folder, identity.id, SHARED);
    return false;
  }
  const next = randomUUID();
  // When the program ends in between, the one before is still there.
  own.value = [mark, next];
  await records.kept();
  claim(blobs.folder, identity.id, next);
  return true;
}
