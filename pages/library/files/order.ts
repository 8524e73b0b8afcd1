import { byName } from "../../data/sorting";
import { changedOf, type FileItem, type ItemTree } from "./items";

export type SortKey = "changed" | "added" | "name" | "size" | "kind";

export interface Sort {
  by: SortKey;
  reversed?: boolean;
}

export const BY_CHANGED: Sort = { by: "changed" };

export const SORTS: readonly { value: SortKey; label: string }[] = [
  { value: "changed", label: "Date modified" },
  { value: "added", label: "Date added" },
  { value: "name", label: "Name" },
  { value: "size", label: "Size" },
  { value: "kind", label: "Kind" },
];

/** The words for each order and for its reverse. */
const WAYS: Record<SortKey, readonly [string, string]> = {
  changed: ["Newest first", "Oldest first"],
  added: ["Newest first", "Oldest first"],
  name: ["A to Z", "Z to A"],
  size: ["Largest first", "Smallest first"],
  kind: ["A to Z", "Z to A"],
};

/** What a press on the order in use says. */
export function wayWords({ by, reversed }: Sort): string {
  const [now, other] = reversed ? WAYS[by].toReversed() : WAYS[by];
  return `${now} (press for ${other?.toLowerCase()})`;
}

/** The order after a key was pressed: the one in use turns round. */
export function resort(sort: Sort, by: SortKey): Sort {
  return { by, reversed: sort.by === by && !sort.reversed };
}

export function ascends({ by, reversed = false }: Sort): boolean {
  return (by === "name" || by === "kind") !== reversed;
}

/** What each order compares before names: below 0 when `a` comes first. */
const COMPARE: Record<SortKey, (tree: ItemTree, a: FileItem, b: FileItem) => number> = {
  changed: (tree, a, b) => changedOf(tree, b) - changedOf(tree, a),
  added: (_, a, b) => b.added - a.added,
  name: () => 0,
  size: (tree, a, b) => sizeOf(tree, b) - sizeOf(tree, a),
  kind: (_, a, b) => (a.folder ? 0 : byName(a.kind ?? "", b.kind ?? "")),
};

/** Folders are as large as the files they hold are many. */
function sizeOf(tree: ItemTree, { id, folder, size = -1 }: FileItem): number {
  return folder ? (tree.files.get(id) ?? 0) : size;
}

/** Folders come first, in whatever direction the rest is read. */
export function sorted(tree: ItemTree, items: readonly FileItem[], sort: Sort): FileItem[] {
  const compare = COMPARE[sort.by];
  const way = sort.reversed ? -1 : 1;
  return items.toSorted(
    (a, b) =>
      Number(b.folder ?? false) - Number(a.folder ?? false) ||
      way * (compare(tree, a, b) || byName(a.name, b.name) || (a.id < b.id ? -1 : 1)),
  );
}

export interface Group {
  /** Empty for a group without a heading. */
  title: string;
  items: FileItem[];
}

/** The sorted items: folders, then files, these under headings where they are sorted by a time. */
export function grouped(
  tree: ItemTree,
  items: readonly FileItem[],
  sort: Sort,
  periodOf: (ms: number) => string,
): Group[] {
  const all = sorted(tree, items, sort);
  const folders = all.filter(({ folder }) => folder);
  const files = all.slice(folders.length);
  const groups = folders.length > 0 ? [{ title: "", items: folders }] : [];
  const { by } = sort;
  if (by !== "changed" && by !== "added")
    return files.length > 0 ? [...groups, { title: "", items: files }] : groups;

  const titleAt = (place: number) => periodOf(files[place]?.[by] ?? 0);
  for (let from = 0; from < files.length; ) {
    const title = titleAt(from);
    const to = endOf(title, from, files.length, titleAt);
    groups.push({ title, items: files.slice(from, to) });
    from = to;
  }
  return groups;
}

/** Where a title's stretch ends. Files stand by time, so few of them need to be asked. */
function endOf(title: string, from: number, end: number, titleAt: (place: number) => string) {
  let [last, after] = [from, end];
  while (after - last > 1) {
    const middle = (last + after) >> 1;
    if (titleAt(middle) === title) last = middle;
    else after = middle;
  }
  return after;
}
