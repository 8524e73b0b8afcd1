/*
 * Builds the menu's lines from what is picked or, with nothing picked, from the open folder. The
 * list tells which beds are meant and whether one can be queued, and the deeds do the work.
 * Nothing is queued, opened or deleted before a line is clicked.
 */
import { newBedPath } from "../../data/new-bed-place";
import { router } from "../../data/router.svelte";
import type { FileItem } from "../files/items";
import type { MenuLine } from "../files/page";
import type { BedDeeds } from "./bed-deeds.svelte";
import type { BedList } from "./bed-list.svelte";

/**
 * What the menu offers for some items or, without any, for the open folder. What goes wrong with
 * the queue is told to `refused`.
 */
export function bedMenu(
  items: readonly FileItem[],
  list: BedList,
  deeds: BedDeeds,
  refused: (failure: unknown) => void,
): MenuLine[] {
  const open = list.tree.byId.get(list.shown.folder);
  // At the top no item is open, so this is empty, no line for the queue is made and "New bed here"
  // stands alone.
  const of = items.length > 0 ? items : open ? [open] : [];
  const queue = (label: string, ready: boolean) => ({
    label,
    disabled: deeds.isQueuing(of),
    onclick: () => deeds.queue(of, ready).catch(refused),
  });
  const queueing = (label: string) =>
    list.toQueue(of).ids.length > 0 ? [queue(label, false), queue(`${label} ready`, true)] : [];
  if (items.length === 0) {
    const make = { label: "New bed here", onclick: () => router.go(newBedPath()) };
    return [...queueing(`Queue ${open?.name}`), make];
  }

  const folders = items.filter(({ folder }) => folder);
  // Two folders picked with one bed give 2 of 3 items, so the line that deletes is left out: it is
  // for folders alone.
  const { length } = folders;
  const whole = length === 1 && items.length === 1;
  return [
    ...(length > 0 && list.bedsOf(items).length > 0
      ? [{ label: "Open its beds together", onclick: () => deeds.open(items) }]
      : []),
    ...queueing(whole ? "Queue every bed in it" : "Queue"),
    ...(length === items.length
      ? [
          {
            label: length > 1 ? `Delete ${length} folders` : "Delete folder",
            onclick: () => deeds.deleteFolders(items),
          },
        ]
      : []),
  ];
}
