import { fold, wordsIn } from "../../../rules/search-words";
import { byName } from "../../data/sorting";

/** One thing that the item browser shows, as a page builds it. */
export interface FileItem {
  /** Unique among the items of one browser. */
  id: string;
  /** The folder it lies in; none at the top. */
  parent?: string | undefined;
  folder?: boolean | undefined;
  name: string;
  /** In milliseconds since 1970; 0 when not known. */
  changed: number;
  /** When it came, in milliseconds since 1970; 0 when not known. */
  added: number;
  /** In bytes. */
  size?: number | undefined;
  kind?: string | undefined;
  /** A line beside the name. A folder without one shows how many files it holds. */
  note?: string | undefined;
  /** The address of its picture. */
  picture?: string | undefined;
}

/** A list of items, by where they lie. The top is the folder with the empty id. */
export interface ItemTree {
  byId: Map<string, FileItem>;
  /** The folder that each item really lies in. */
  parents: Map<string, string>;
  children: Map<string, FileItem[]>;
  /** The newest change of each folder and of all that lies below it. */
  changed: Map<string, number>;
  /** How many files lie below each folder. */
  files: Map<string, number>;
}

const trees = new WeakMap<readonly FileItem[], ItemTree>();

/** The tree of a list, made once: a page sums up what its browser draws. */
export function tree(items: readonly FileItem[]): ItemTree {
  const made = trees.get(items) ?? treeOf(items);
  trees.set(items, made);
  return made;
}

function treeOf(items: readonly FileItem[]): ItemTree {
  const byId = new Map(items.map((item) => [item.id, item]));
  const parents = new Map<string, string>();
  const children = new Map<string, FileItem[]>();
  const changed = new Map<string, number>();
  const files = new Map<string, number>();
  for (const item of byId.values()) {
    const parent = parentOf(byId, item);
    parents.set(item.id, parent);
    const beside = children.get(parent);
    if (beside) beside.push(item);
    else children.set(parent, [item]);
    if (!item.folder) continue;
    changed.set(item.id, item.changed);
    files.set(item.id, 0);
  }
  for (const item of byId.values()) {
    for (let at = parents.get(item.id); at; at = parents.get(at)) {
      changed.set(at, Math.max(changed.get(at) ?? 0, item.changed));
      if (!item.folder) files.set(at, (files.get(at) ?? 0) + 1);
    }
  }
  return { byId, parents, children, changed, files };
}

/** An item whose folder is gone, or whose folders go round in a circle, lies at the top. */
function parentOf(byId: ReadonlyMap<string, FileItem>, item: FileItem): string {
  const above = ({ parent }: FileItem) => (parent ? byId.get(parent) : undefined);
  const folder = above(item);
  if (!folder?.folder) return "";
  const met = new Set([item.id]);
  for (let at: FileItem | undefined = folder; at; at = above(at)) {
    if (met.has(at.id)) return "";
    met.add(at.id);
  }
  return folder.id;
}

export function changedOf(tree: ItemTree, item: FileItem): number {
  return (item.folder ? tree.changed.get(item.id) : undefined) ?? item.changed;
}

export function inFolder(tree: ItemTree, folder: string): FileItem[] {
  return tree.children.get(folder) ?? [];
}

/** The folders from the top down to this one. */
export function path(tree: ItemTree, folder: string): FileItem[] {
  const folders: FileItem[] = [];
  for (
    let at = tree.byId.get(folder);
    at?.folder;
    at = tree.byId.get(tree.parents.get(at.id) ?? "")
  )
    folders.unshift(at);
  return folders;
}

/** Whether an item lies somewhere below a folder, or is it. */
function within(tree: ItemTree, id: string, folder: string): boolean {
  if (!folder) return true;
  for (let at: string | undefined = id; at; at = tree.parents.get(at))
    if (at === folder) return true;
  return false;
}

/** Whether these may be moved into a folder, and that would change anything. */
export function canMove(tree: ItemTree, ids: readonly string[], to: string): boolean {
  if (to && !tree.byId.get(to)?.folder) return false;
  if (ids.some((id) => !tree.byId.has(id) || within(tree, to, id))) return false;
  return ids.some((id) => tree.parents.get(id) !== to);
}

/** Every file somewhere below a folder, by name within each folder. */
export function filesUnder(tree: ItemTree, folder: string): FileItem[] {
  return inFolder(tree, folder)
    .toSorted((a, b) => byName(a.name, b.name))
    .flatMap((item) => (item.folder ? filesUnder(tree, item.id) : item));
}

const folded = new WeakMap<FileItem, string>();

function searched(item: FileItem): string {
  const text = folded.get(item) ?? fold(`${item.name} ${item.note ?? ""}`);
  folded.set(item, text);
  return text;
}

/** What lies below a folder and has every typed word in its name or note. */
export function found(tree: ItemTree, folder: string, text: string): FileItem[] {
  const words = wordsIn(text);
  if (words.length === 0) return [];
  const matches = (item: FileItem) => words.every((word) => searched(item).includes(word));
  return [...tree.byId.values()].filter(
    (item) => item.id !== folder && matches(item) && within(tree, item.id, folder),
  );
}

/** A name that nothing in the folder has yet. */
export function freeName(tree: ItemTree, folder: string, base = "New folder"): string {
  const taken = new Set(inFolder(tree, folder).map(({ name }) => name.toLowerCase()));
  let name = base;
  for (let n = 2; taken.has(name.toLowerCase()); n++) name = `${base} ${n}`;
  return name;
}
