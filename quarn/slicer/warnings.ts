import type { EngineMark } from "../../engine/records";
import type { Bed, BedItem } from "../../protocol";

/** What does not hold on a plate without glue, and what sticks to it for good. */
const UNSUITED: Record<string, readonly string[]> = {
  "Cool Plate": ["PETG", "ABS", "ASA"],
  "Smooth PEI Plate": ["PETG", "TPU"],
};

interface Parts {
  item: BedItem;
  cut: { open: boolean };
}

/** What a person should know of a slice that can be printed all the same, each a sentence. */
export function warningsOf(
  { bed, marks }: { bed: Bed; marks: Readonly<Record<string, readonly EngineMark[]>> },
  material: string,
  parts: readonly Parts[],
): string[] {
  const plate = bed.settings?.plateType ?? "";
  const open = parts.find(({ cut }) => cut.open)?.item;
  const unmarked = bed.items.find(({ id }) => marks[id]?.some(({ place }) => !place));
  return [
    UNSUITED[plate]?.includes(material) && `${material} does not come off well from a ${plate}.`,
    open && `${open.name} has holes in its surface, so nothing was cut into it.`,
    unmarked && `${unmarked.name} has no flat face with room for all that was to be cut into it.`,
  ].filter((warning) => typeof warning === "string");
}
