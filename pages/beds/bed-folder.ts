import type { Bed, Folder } from "../../protocol";

/** Names the folders that a bed lies in, from the top down; empty at the top. */
export function foldersNamed(folders: readonly Folder[]): (bed: Bed) => string {
  const byId = new Map(folders.map((folder) => [folder.id, folder]));
  return ({ folderId }) => {
    const around = new Set<Folder>();
    // Two that were moved into each other go round in a circle.
    for (let at = byId.get(folderId); at && !around.has(at); at = byId.get(at.parentId))
      around.add(at);
    const names = [...around].map(({ name }) => name);
    return names.reverse().join(" › ");
  };
}
