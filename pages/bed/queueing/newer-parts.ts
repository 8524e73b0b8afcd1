import { stripExt } from "../../../bridge/file-names";
import type { BedItem, Entry } from "../../../protocol";
import { updateBadge } from "../../library/updates/update-words";
import { behind } from "../../prints/badges";

interface NewerPart {
  name: string;
  words: string;
}

/**
 * The parts on a plate of which there is a newer one, each once: in the part registry, in the library
 * or where they were taken.
 */
export function newerParts(items: readonly BedItem[], library: readonly Entry[]): NewerPart[] {
  const held = new Map<string, BedItem>();
  for (const item of items) {
    const other = held.get(item.entryId);
    if (!other || item.revisionNumber < other.revisionNumber) held.set(item.entryId, item);
  }
  const entries = new Map(library.map((entry) => [entry.id, entry]));
  return [...held.values()].flatMap((item) => {
    const [registered] = behind([item]);
    if (registered) return [registered];
    const words = libraryWords(item, entries.get(item.entryId));
    return words ? [{ name: stripExt(item.name), words }] : [];
  });
}

function libraryWords({ revisionNumber }: BedItem, entry: Entry | undefined): string {
  const newest = entry?.latest?.number ?? 0;
  if (revisionNumber > 0 && revisionNumber < newest)
    return `revision ${revisionNumber} here, ${newest} in the Library`;
  return (entry?.update?.changed && updateBadge(entry)?.tip) || "";
}
