import type { Bed, Folder } from "../../../protocol";
import { bedLine } from "../../beds/bed-line";
import { pictureOf } from "../../beds/bed-picture";
import type { Named } from "../../data/targets";
import type { FileItem } from "../files/items";

const FOLDER = "folder/";

/** The item of a folder of beds; beds keep their own ids, and the top is empty in both. */
export function folderItem(folderId: string): string {
  return folderId && FOLDER + folderId;
}

/** The folder of an item. */
export function folderOf(itemId: string): string {
  return itemId.startsWith(FOLDER) ? itemId.slice(FOLDER.length) : itemId;
}

/** Every folder, and the beds that are wanted. */
export function bedItems(
  beds: readonly Bed[],
  folders: readonly Folder[],
  printers: readonly Named[],
  wanted: (bed: Bed) => boolean = () => true,
): FileItem[] {
  return [
    ...folders.map((folder) => made(folder, printers, ofFolder)),
    ...beds.filter(wanted).map((bed) => made(bed, printers, ofBed)),
  ];
}

const items = new WeakMap<object, { printers: readonly Named[]; item: FileItem }>();

/** The same item for the same record: of thousands of beds only those that changed are drawn anew. */
function made<Record extends object>(
  record: Record,
  printers: readonly Named[],
  make: (record: Record, printers: readonly Named[]) => FileItem,
): FileItem {
  const known = items.get(record);
  if (known?.printers === printers) return known.item;
  const item = make(record, printers);
  items.set(record, { printers, item });
  return item;
}

function ofFolder({ id, parentId, name, createdAt, updatedAt }: Folder): FileItem {
  return {
    id: folderItem(id),
    parent: folderItem(parentId),
    folder: true,
    name,
    changed: Number(updatedAt),
    added: Number(createdAt),
  };
}

function ofBed(bed: Bed, printers: readonly Named[]): FileItem {
  return {
    id: bed.id,
    parent: folderItem(bed.folderId),
    name: bed.title,
    changed: Number(bed.updatedAt),
    added: Number(bed.createdAt),
    kind: "Bed",
    // Only what is drawn or searched needs it.
    get note() {
      return bedLine(bed, printers);
    },
    picture: pictureOf(bed),
  };
}

/** The items without folders that hold no file, but with those to keep and the folders around them. */
export function withoutEmptyFolders(
  items: readonly FileItem[],
  keep: readonly string[] = [],
): FileItem[] {
  const byId = new Map(items.map((item) => [item.id, item]));
  const kept = new Set<string>();
  const keepUp = (from: string | undefined) => {
    for (let at = from; at && byId.has(at) && !kept.has(at); at = byId.get(at)?.parent)
      kept.add(at);
  };
  for (const id of keep) keepUp(id);
  for (const { folder, parent } of items) if (!folder) keepUp(parent);
  return items.filter(({ id, folder }) => !folder || kept.has(id));
}
