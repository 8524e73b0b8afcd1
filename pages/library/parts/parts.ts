/*
 * Loads the library's part list and changes tags in it. The list and each part's record live in
 * separate slots found by key, so a change of tags has to reach both kinds.
 */
import { type Entry, EntrySchema, type GetEntryResponse, LibraryService } from "../../../protocol";
import { retagged } from "../../data/tags";
import { readList } from "../../server/long-lists";
import { COPIES } from "../../server/offline-copies";
import { slotFor } from "../../server/slot.svelte";
import { tags } from "../../server/transport";

export const ENTRIES = COPIES.parts.key;

/** The library's parts, for `read`. */
export const parts = {
  key: ENTRIES,
  load: () =>
    readList(LibraryService.method.listEntries, {}, EntrySchema, slotFor<Entry[]>(ENTRIES).known),
};

/** The key of one part's record. */
export function partKey(id: string): string {
  return `entry/${id}`;
}

/** Tags library parts, at once wherever they are shown. */
export async function tagParts(ids: string[], add: string[], remove: string[]): Promise<void> {
  // Sent once, before any slot changes. Every slot below is given this same promise, so they all
  // stand or fall with one answer.
  const sent = tags.changeTags({ entryIds: ids, add, remove });
  const tagged = (entry: Entry) =>
    ids.includes(entry.id) ? { ...entry, tags: retagged(entry.tags, add, remove) } : entry;
  // A record without an entry is left as it is.
  const records = ids.map((id) =>
    slotFor<GetEntryResponse>(partKey(id)).change(
      (record) => (record.entry ? { ...record, entry: tagged(record.entry) } : record),
      () => sent,
    ),
  );
  const list = slotFor<Entry[]>(ENTRIES).change(
    (entries) => entries.map(tagged),
    () => sent,
  );
  // Rejects if the call fails, so the caller hears of it.
  await Promise.all([list, ...records]);
}
