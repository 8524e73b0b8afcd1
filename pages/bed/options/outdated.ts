/*
 * Matches the parts on a bed with their library entries and keeps those entries that have at least
 * one badge, in the order of the entries.
 */
import type { BedItem, Entry } from "../../../protocol";
import type { Look } from "../../data/looks";
import { revisionBadge } from "../../library/updates/bed-summary";
import { updateBadge } from "../../library/updates/update-words";

interface OutdatedPart {
  entry: Entry;
  badges: Look[];
}

/** The parts on a bed that have changed since: in the library, or where they were taken. */
export function outdatedParts(
  items: readonly BedItem[],
  entries: readonly Entry[],
): OutdatedPart[] {
  // The lowest revision on the bed for each entry: copies at 3 and 1 count as 1.
  const held = new Map<string, number>();
  for (const { entryId, revisionNumber } of items)
    held.set(entryId, Math.min(revisionNumber, held.get(entryId) ?? revisionNumber));
  return entries.flatMap((entry) => {
    const revisionNumber = held.get(entry.id);
    if (revisionNumber === undefined) return [];
    const newest = entry.latest?.number ?? 0;
    // Revision 0 is never behind, nor is any part whose entry has no latest revision, as `newest`
    // is then 0.
    const behind = revisionNumber > 0 && revisionNumber < newest;
    const source = updateBadge(entry);
    const badges = [
      ...(behind ? revisionBadge({ revisionNumber, behind }, newest) : []),
      ...(source ? [source] : []),
    ];
    return badges.length > 0 ? [{ entry, badges }] : [];
  });
}
