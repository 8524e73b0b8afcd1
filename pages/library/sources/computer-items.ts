import type { FolderEntry, FolderListing, Place } from "../../../bridge/records";
import type { FileItem } from "../files/items";

/** The usual places, the way down to the open folder, and what is in it. */
export function computerItems(
  places: readonly Place[],
  folder: string,
  listing: FolderListing | undefined,
  pictureOf: (path: string) => string | undefined,
): FileItem[] {
  const items = places.map(({ name, path }) => ({ ...folderAt(path, "", name), note: path }));
  const known = new Set(items.map(({ id }) => id));
  const entries = listing?.path === folder && !listing.error ? listing.entries : [];
  const inside = entries.map((entry) => entryItem(entry, folder, pictureOf(entry.path)));
  return [...items, ...[...wayTo(folder, places), ...inside].filter(({ id }) => !known.has(id))];
}

// Without a note, a folder would say how many files it holds, which only its own listing tells.
const folderAt = (id: string, parent: string, name: string): FileItem => ({
  id,
  parent,
  folder: true,
  name,
  changed: 0,
  added: 0,
  note: "",
});

function entryItem(
  { name, path, folder, size, modified }: FolderEntry,
  parent: string,
  picture: string | undefined,
): FileItem {
  const times = { changed: modified, added: modified };
  if (folder) return { ...folderAt(path, parent, name), ...times, kind: "Folder" };
  const kind = `${name.split(".").at(-1)?.toUpperCase()} file`;
  return { id: path, parent, name, ...times, size, kind, picture };
}

/** The folders from the nearest usual place, or else from the root, down to this one. */
export function wayTo(path: string, places: readonly Pick<Place, "path">[]): FileItem[] {
  const separator = path.includes("\\") && !path.includes("/") ? "\\" : "/";
  const ended = (text: string) => (text.endsWith(separator) ? text : text + separator);
  const place = places
    .map((one) => one.path)
    .filter((one) => path === one || path.startsWith(ended(one)))
    .reduce((longest, one) => (one.length > longest.length ? one : longest), "");
  let at = place || (path.startsWith(separator) ? separator : "");
  const way: FileItem[] = [];
  for (const name of path.slice(at.length).split(separator).filter(Boolean)) {
    const id = at ? ended(at) + name : name;
    way.push(folderAt(id, place || way.length > 0 ? at : "", name));
    at = id;
  }
  return way;
}
