import { clockTime, daysFrom, monthAndDay, monthDayAndYear } from "../../data/formats";
import { changedOf, type FileItem, type ItemTree } from "./items";
import type { SortKey } from "./order";

type ColumnKey = Exclude<SortKey, "name">;

export interface Column {
  key: ColumnKey;
  heading: string;
  /** In pixels. */
  width: number;
  right?: boolean;
}

/** What a list shows beside the names, where there is room. */
export const COLUMNS: readonly Column[] = [
  { key: "changed", heading: "Date Modified", width: 136 },
  { key: "added", heading: "Date Added", width: 136 },
  { key: "size", heading: "Size", width: 64, right: true },
  { key: "kind", heading: "Kind", width: 96 },
];

/** Pixels between two columns. */
export const COLUMN_GAP = 12;

const CARRIES: Record<ColumnKey, (item: FileItem) => boolean> = {
  changed: ({ changed }) => changed > 0,
  added: ({ added }) => added > 0,
  size: ({ size }) => size !== undefined,
  kind: ({ kind }) => Boolean(kind),
};

/** The columns that have something to say of these items; the one sorted by always stays. */
export function carried(items: readonly FileItem[], by: SortKey): Column[] {
  return COLUMNS.filter(({ key }) => key === by || items.some(CARRIES[key]));
}

/** The columns for which there is room beside the names; with a room of 0, not measured yet, all. */
export function fitting(
  columns: readonly Column[],
  by: SortKey,
  room: number,
  nameRoom: number,
): Column[] {
  const shown = [...columns];
  if (room <= 0) return shown;
  const needed = () => shown.reduce((sum, { width }) => sum + width + COLUMN_GAP, nameRoom);
  while (needed() > room) {
    const last = shown.findLastIndex(({ key }) => key !== by);
    if (last < 0) break;
    shown.splice(last, 1);
  }
  return shown;
}

export function cellOf(tree: ItemTree, item: FileItem, { key }: Column, now: number): string {
  if (key === "changed") return when(changedOf(tree, item), now);
  if (key === "added") return when(item.added, now);
  if (key === "size") return item.folder ? NONE : bytes(item.size);
  return item.folder ? "Folder" : item.kind || NONE;
}

const NONE = "--";

/** Narrower than sizes elsewhere: kilobytes are whole. */
export function bytes(size = -1): string {
  if (size < 0) return NONE;
  if (size < 1000) return `${size} bytes`;
  let n = size / 1000;
  let unit = "KB";
  for (const larger of ["MB", "GB", "TB"]) {
    if (n < 1000) break;
    n /= 1000;
    unit = larger;
  }
  return `${n < 10 && unit !== "KB" ? n.toFixed(1) : Math.round(n)} ${unit}`;
}

export function when(ms: number | undefined, now: number): string {
  if (!ms) return NONE;
  const ago = daysFrom(ms, now);
  const time = ` at ${clockTime(ms)}`;
  if (ago === 0) return `Today${time}`;
  if (ago === 1) return `Yesterday${time}`;
  if (new Date(ms).getFullYear() !== new Date(now).getFullYear()) return monthDayAndYear.format(ms);
  return `${monthAndDay.format(ms)}${time}`;
}
