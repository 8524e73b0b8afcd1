import type { Bed } from "../../../protocol";
import { beds } from "../../server/transport";
import type { EditedPlates } from "./edited-plates.svelte";

/**
 * What the server has of the sets of a document, and of those that these plates are in now. `settled`
 * is whether all that was done to it is saved.
 */
export async function readSets(
  { sets: { ids: known }, setId, view }: EditedPlates,
  plates: readonly string[],
  settled: boolean,
): Promise<{ sets: string[]; list: Bed[] }> {
  // A bed by itself is followed wherever it goes; what was opened or changed together stays so.
  const isAlone = settled && view.length === 0;
  let sets = isAlone && setId ? [setId] : known;
  let list = sets.length > 0 ? (await beds.listBeds({ groupIds: sets })).beds : [];
  const ids = plates.filter((id) => !list.some((plate) => plate.id === id));
  const elsewhere = ids.length > 0 ? (await beds.listBeds({ ids })).beds : [];
  if (elsewhere.length > 0) {
    const others = elsewhere.map(({ groupId }) => groupId);
    sets = [...new Set([...others, ...(isAlone ? [] : sets), ...view])];
    list = (await beds.listBeds({ groupIds: sets })).beds;
  }
  // What is not saved yet must not go to a set that is no more.
  if (!settled) sets = sets.filter((set) => list.some(({ groupId }) => groupId === set));
  return { sets, list };
}
