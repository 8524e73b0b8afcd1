import { retagged } from "../data/tags";
import { live } from "../server/live.svelte";
import { tags } from "../server/transport";

/** Puts tags on beds and takes others off. It shows at once; a refusal takes it back and is passed on. */
export function tagBeds(bedIds: string[], add: string[], remove: string[]): Promise<void> {
  return live.changeBeds(
    bedIds,
    (bed) => ({ ...bed, tags: retagged(bed.tags, add, remove) }),
    () => tags.changeTags({ bedIds, add, remove }),
  );
}
