/*
 * Makes, renames, moves and deletes folders, and moves beds between them. An empty parent or
 * target id stands for the top. A bed's `folderId` and `groupId` change together, because the beds
 * in a folder form one set under the folder's id. Deleting is built from the same moves.
 */
import { create } from "@bufbuild/protobuf";
import { type Bed, type Folder, FolderSchema } from "../../protocol";
import { newId } from "../library/library";
import type { Quarn } from "../quarn";
import { found, invalid, refusal } from "../refusals";
import { unnamedFolders } from "./folder-names";
import { setsOf } from "./sets";

export function makeFolder(quarn: Quarn, name: string, parentId = ""): Folder {
  if (parentId) folderAt(quarn, parentId);
  const at = BigInt(quarn.clock.now());
  const id = newId();
  return quarn.folders.put(
    create(FolderSchema, { id, name: named(name), parentId, createdAt: at, updatedAt: at }),
  );
}

/**
 * Blank names are refused and outer spaces go: " Lamps " becomes "Lamps".
 */
function named(name: string): string {
  if (!name.trim()) throw invalid("A folder needs a name");
  return name.trim();
}

export const folderAt = (quarn: Quarn, id: string) => found(quarn.folders.get(id), "the folder");

export function changeFolder(quarn: Quarn, id: string, change: Partial<Folder>): void {
  const folder = folderAt(quarn, id);
  const now = create(FolderSchema, { ...folder, ...change });
  now.name = named(now.name);
  // Comes before the early return, so that giving the same name again also counts as naming. A
  // mere move keeps the mark.
  if (change.name) unnamedFolders(quarn).delete(id);
  if (now.name === folder.name && now.parentId === folder.parentId) return;
  quarn.folders.put({ ...now, updatedAt: BigInt(quarn.clock.now()) });
}

/** Beds that come into a folder become plates of its set; at the top each is a set of its own. */
export function moveBeds(quarn: Quarn, beds: readonly Bed[], toFolderId: string, by: string): void {
  const moving = beds.filter(({ folderId }) => folderId !== toFolderId);
  if (moving.length === 0) return;
  const groupFor = (bed: Bed) => toFolderId || bed.id;
  // Both the set that a bed leaves and the one it enters change: from folder F to the top, that is
  // F and the bed's own id.
  const groups = moving.flatMap((bed) => [bed.groupId, groupFor(bed)]);
  const what = moving.length > 1 ? `moved ${moving.length} plates` : "moved a plate";
  const arrived = moving.map(({ id }) => id);
  setsOf(quarn).change(groups, { what, by, arrived }, () => {
    for (const bed of moving)
      quarn.beds.put({ ...bed, folderId: toFolderId, groupId: groupFor(bed) });
  });
}

export function moveFolders(quarn: Quarn, ids: readonly string[], toFolderId: string): void {
  // Walks from the target up to the top before anything moves. With B inside A, moving A into B
  // meets B, then A, and is refused; a loop of parents would never end here.
  for (let at = toFolderId; at; at = folderAt(quarn, at).parentId) {
    if (ids.includes(at)) throw refusal("A folder cannot be moved into itself");
  }
  for (const id of ids) changeFolder(quarn, id, { parentId: toFolderId });
}

/** What the folder holds moves up to where it was. */
export function deleteFolder(quarn: Quarn, id: string, by: string): void {
  const { parentId } = folderAt(quarn, id);
  // The contents leave first, so that nothing points to a folder that is gone.
  moveBeds(quarn, setsOf(quarn).bedsOf(id), parentId, by);
  for (const folder of quarn.folders.list()) {
    if (folder.parentId === id) changeFolder(quarn, folder.id, { parentId });
  }
  unnamedFolders(quarn).delete(id);
  quarn.folders.delete(id);
}
