/*
 * Edits the tags of stored beds and entries, and counts how often each tag is used. A change reads
 * each named record, works out its new list by one shared rule and puts the whole record back; the
 * count only reads, from the words its caller picks out. Both treat tags that differ only in case
 * as one.
 */
import { create } from "@bufbuild/protobuf";
import { type Tagged, TaggedSchema, type TagUse, TagUseSchema } from "../../protocol";
import type { Quarn } from "../quarn";
import { found, invalid } from "../refusals";

const LONGEST = 40;

const clean = (tag: string) => tag.replace(/\s+/g, " ").trim();
const isSame = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

function retagged(tags: readonly string[], add: readonly string[], remove: readonly string[]) {
  const added = add.map(clean).filter(Boolean);
  // Spreading counts code points, not UTF-16 units, so a simple emoji takes one of the 40 places
  // and not two.
  if (added.some((tag) => [...tag].length > LONGEST))
    throw invalid(`A tag is at most ${LONGEST} characters`);
  const all = [...tags];
  // Compares with the growing list: adding "Red" and "red" together keeps "Red", and a spelling
  // already there stays.
  for (const tag of added) if (!all.some((known) => isSame(known, tag))) all.push(tag);
  // Removal comes last, so a tag both added and removed ends up gone.
  return all.filter((tag) => !remove.some((gone) => isSame(clean(gone), clean(tag))));
}

export function changeTags(
  quarn: Quarn,
  change: { bedIds: string[]; entryIds: string[]; add: string[]; remove: string[] },
): Tagged[] {
  const { bedIds, entryIds, add, remove } = change;
  const tables = [
    { table: quarn.beds, ids: bedIds, what: "the bed" },
    { table: quarn.entries, ids: entryIds, what: "the part" },
  ] as const;
  return tables.flatMap(({ table, ids, what }) =>
    ids.map((id) => {
      const thing = found(table.get(id), what);
      const tags = retagged(thing.tags, add, remove);
      table.put({ ...thing, tags } as never);
      return create(TaggedSchema, { id, tags });
    }),
  );
}

type Counted = { tags: string[]; addedBy: string };

/** How many beds and parts carry each word, without regard to case. */
export function tally(quarn: Quarn, wordsOf: (thing: Counted) => string[]): TagUse[] {
  const uses = new Map<string, TagUse>();
  const count = (thing: Counted, kind: "beds" | "parts") => {
    for (const tag of wordsOf(thing).filter(Boolean)) {
      // The first spelling met is the one reported.
      const use = uses.get(tag.toLowerCase()) ?? create(TagUseSchema, { tag });
      use[kind] += 1;
      uses.set(tag.toLowerCase(), use);
    }
  };
  for (const bed of quarn.beds.list()) count(bed, "beds");
  for (const entry of quarn.entries.list()) count(entry, "parts");
  return [...uses.values()].sort((a, b) => a.tag.localeCompare(b.tag));
}
