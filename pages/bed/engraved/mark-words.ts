import { type BedItem, type PartMarkMode, RegistryState } from "../../../protocol";
import { stacked } from "../../../rules/registry-lines";
import { tenth, USUAL_CAP } from "../../editor/marks/cap-height";
import type { ItemMarks } from "../../editor/marks/item-marks.svelte";

/** The marks that stand on a face of their own by the person's choice: the id's and the registry's lines. */
export type Placed = "" | "version" | "codes";
export type Line = Exclude<Placed, "">;

/** There is a mark of the id, if only to carry lines under it. */
export const hasIdMark = (item: BedItem) => item.engrave || stacked(item);

export const modeOf = (item: BedItem, line: Line): PartMarkMode =>
  (line === "version" ? item.versionMark : item.codeMark)?.mode ?? 0;

export const wordsOf = ({ registration }: BedItem, line: Line): string =>
  (line === "version" ? registration?.versionMark : registration?.codeMark) ?? "";

export const isRegistered = ({ registration }: BedItem) =>
  registration?.state === RegistryState.KNOWN;

/** How high a mark's capitals are, in mm: while the pointer sizes it, as they are at that moment. */
export function capOf(marks: ItemMarks, item: BedItem, mark: string): number {
  const { live } = marks;
  if (live?.item === item.id && live.id === mark) return tenth(live.cap);
  const place =
    marks.of(item.id).find(({ id }) => id === mark)?.place ??
    item.textMarks.find(({ id }) => id === mark)?.place;
  return tenth(place?.capHeight ?? USUAL_CAP);
}

/** The texts that are on every one of the parts, each with its first mark on the first part. */
export function sharedTexts([first, ...others]: readonly BedItem[]): {
  id: string;
  text: string;
}[] {
  const texts = new Map<string, string>();
  for (const { id, text } of first?.textMarks ?? []) if (!texts.has(text)) texts.set(text, id);
  const isOnAll = (text: string) =>
    others.every(({ textMarks }) => textMarks.some((mark) => mark.text === text));
  return [...texts].filter(([text]) => isOnAll(text)).map(([text, id]) => ({ id, text }));
}
