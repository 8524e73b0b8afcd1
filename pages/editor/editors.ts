import { create } from "@bufbuild/protobuf";
import { type BedItem, BedItemSchema, type BroughtPart } from "../../protocol";
import { plural } from "../data/formats";
import { type AskedPart, Bringing } from "../library/bringing.svelte";
import { beds } from "../server/transport";

export interface Editor {
  /** Brings parts in and puts them on the bed; fails when some could not be, after the others are. */
  add(asked: AskedPart[], name: string): Promise<void>;
}

export function editorFor(id: string): Editor {
  return {
    async add(asked, name) {
      const batch = new Bringing(name);
      const brought = await batch.bring(asked);
      const items = brought.flatMap((part, i) =>
        part ? copiesOf(part, asked[i]?.part.copies ?? 1) : [],
      );
      if (items.length > 0) await put(id, items);
      const failure = batch.failure("on the plate");
      if (failure) throw failure;
    },
  };
}

function copiesOf({ entry, revision }: BroughtPart, copies: number): BedItem[] {
  return Array.from({ length: Math.max(1, copies) }, () =>
    create(BedItemSchema, {
      id: crypto.randomUUID(),
      entryId: entry?.id,
      name: entry?.name,
      engrave: true,
      revisionId: revision?.id,
      previewSha256: revision?.previewSha256,
      thumbnailSha256: revision?.thumbnailSha256,
      registration: revision?.registration,
    }),
  );
}

/** A set of beds is saved whole, so its other beds go along as they are. */
async function put(id: string, items: BedItem[]): Promise<void> {
  const { bed } = await beds.getBed({ id });
  const groupId = bed?.groupId ?? "";
  const set = (await beds.listBeds({ groupIds: [groupId] })).beds;
  await beds.saveSets({
    what: `added ${plural(items.length, "part")}`,
    sets: [
      {
        groupId,
        version: Math.max(...set.map(({ version }) => version)),
        beds: set.map((one) => (one.id === id ? { ...one, items: [...one.items, ...items] } : one)),
      },
    ],
  });
}
