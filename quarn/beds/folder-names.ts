import type { Bed } from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { plain } from "../table";

/** Folders that came about with a second plate, and that nobody has named since. */
export const unnamedFolders = once((quarn) =>
  quarn.records.table("unnamed folders", plain<{ id: string }>()),
);

/**
 * Such a folder follows the name that a person gives to a plate in it, but for one beside the plate
 * that it is called after.
 */
export function followNames(
  quarn: Quarn,
  id: string,
  { before, after }: Record<"before" | "after", readonly Bed[]>,
): void {
  const folder = quarn.folders.get(id);
  if (!folder || !unnamedFolders(quarn).has(id)) return;
  const names = new Map(before.map((bed) => [bed.id, bed.name]));
  const named = after.find((bed) => bed.name && bed.name !== names.get(bed.id));
  if (!named) return;
  const isNamesake = names.get(named.id) === folder.name;
  if (!isNamesake && after.some(({ name }) => name === folder.name)) return;
  quarn.folders.put({ ...folder, name: named.name, updatedAt: BigInt(quarn.clock.now()) });
}
