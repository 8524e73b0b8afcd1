import type { FolderEntry, FolderListing, Place } from "../../../bridge/records";
import type { FileItem } from "../files/items";

type Places = readonly Pick<Place, "path">[];

/** What was read of folders, by their items. */
export type Listings = ReadonlyMap<string, FolderListing>;

/** The usual places, what was read of folders, and the ways down to those and to the open one. */
export function computerItems(
  places: readonly Place[],
  folder: string,
  listings: readonly (readonly [id: string, listing: FolderListing])[],
  pictureOf: (path: string) => string | undefined,
): FileItem[] {
  const items = new Map<string, FileItem>();
  const add = (item: FileItem) => items.has(item.id) || items.set(item.id, item);
  for (const { name, path } of places) add({ ...folderAt(path, "", name), note: path });
  for (const [id, { entries }] of listings) {
    for (const entry of entries)
      add(entryItem(inside(id, entry.name, places), entry, id, pictureOf(entry.path)));
  }
  for (const id of [folder, ...listings.map(([id]) => id)]) wayTo(id, places).forEach(add);
  for (const [id, { error }] of listings) {
    const item = items.get(id);
    if (item && error) items.set(id, { ...item, note: error });
  }
  return [...items.values()];
}

const separatorOf = (path: string) => (/^([a-z]:|[^/]*\\)/i.test(path) ? "\\" : "/");

const ended = (path: string) =>
  path.endsWith(separatorOf(path)) ? path : path + separatorOf(path);

/**
 * The id of what lies in a folder: its path. A usual place stands at the top under its own path, so
 * in the folder that holds it its id has the separator twice, which leads to the same place.
 */
export function inside(folder: string, name: string, places: Places): string {
  const id = ended(folder) + name;
  return places.some(({ path }) => path === id) ? ended(folder) + separatorOf(folder) + name : id;
}

/** The path that an id stands for, as anybody would write it. */
export function pathOf(id: string): string {
  return id.replace(/(?<=.)([/\\])\1/g, "$1");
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
  id: string,
  { name, folder, size, modified }: FolderEntry,
  parent: string,
  picture: string | undefined,
): FileItem {
  const times = { changed: modified, added: modified };
  if (folder) return { ...folderAt(id, parent, name), ...times, kind: "Folder" };
  const kind = `${name.split(".").at(-1)?.toUpperCase()} file`;
  return { id, parent, name, ...times, size, kind, picture };
}

/** The folders from the nearest usual place, or else from the root, down to this one. */
export function wayTo(path: string, places: Places): FileItem[] {
  const separator = separatorOf(path);
  const place = places
    .map((one) => one.path)
    .filter((one) => path === one || path.startsWith(ended(one)))
    .reduce((longest, one) => (one.length > longest.length ? one : longest), "");
  let at = place || (path.startsWith(separator) ? separator : "");
  const way: FileItem[] = [];
  for (const name of path.slice(at.length).split(separator).filter(Boolean)) {
    const id = at ? inside(at, name, places) : name;
    way.push(folderAt(id, place || way.length > 0 ? at : "", name));
    at = id;
  }
  return way;
}
