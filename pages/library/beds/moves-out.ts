/*
 * Plans where the contents of folders go before those folders are deleted. Beds and staying
 * subfolders directly inside are gathered into one move for each destination. What lies deeper in
 * a staying subfolder is not listed, as its parent does not change.
 */
import type { Bed, Folder } from "../../../protocol";

interface MoveOut {
  bedIds: string[];
  folderIds: string[];
  toFolderId: string;
}

/** The moves that take everything out of folders that are to go, up to the nearest that stays. */
export function movesOut(
  going: readonly string[],
  beds: readonly Bed[],
  folders: readonly Folder[],
): MoveOut[] {
  const parents = new Map(folders.map(({ id, parentId }) => [id, parentId]));
  const moves = new Map<string, MoveOut>();
  const moveFrom = (folder: string) => {
    const met = new Set<string>();
    let to = folder;
    // With A in B, B at the top and both going, the walk runs from A to B to "". `met` stops it
    // where parents form a ring, and the top is taken then.
    while (going.includes(to) && !met.has(to)) {
      met.add(to);
      to = parents.get(to) ?? "";
    }
    const toFolderId = going.includes(to) ? "" : to;
    const move = moves.get(toFolderId) ?? { bedIds: [], folderIds: [], toFolderId };
    moves.set(toFolderId, move);
    return move;
  };
  for (const { id, folderId } of beds) {
    if (going.includes(folderId)) moveFrom(folderId).bedIds.push(id);
  }
  for (const { id, parentId } of folders) {
    if (going.includes(parentId) && !going.includes(id)) moveFrom(parentId).folderIds.push(id);
  }
  return [...moves.values()];
}
