import { fromJson, type JsonValue, toJson } from "@bufbuild/protobuf";
import { stripExt } from "../../bridge/file-names";
import { type Bed, type BedItem, BedItemSchema } from "../../protocol";
import type { PastedPart } from "../editor/incoming.svelte";

/** What copied parts are on the clipboard, beside their names as plain text. */
export const KIND = "application/x-quarn-parts";

interface CopiedPart {
  item: BedItem;
  /** Its mesh's hash; empty when it is not known. */
  mesh: string;
}

/** The document that parts were cut from. */
interface CutFrom {
  readonly plates: readonly Bed[];
  allDone(): Promise<void>;
  allSaved(): Promise<void>;
}

/** The parts of the last cut that have ids of the person's own: the next paste brings those along. */
const cutOwn = new Map<string, CutFrom>();

/** Puts parts on a clipboard; a cut says from where. */
export function putOn(data: DataTransfer, parts: readonly CopiedPart[], from?: CutFrom): void {
  cutOwn.clear();
  if (from) for (const { item } of parts) if (item.uidCustom) cutOwn.set(item.id, from);
  const written = parts.map(({ item, mesh }) => ({ item: toJson(BedItemSchema, item), mesh }));
  data.setData(KIND, JSON.stringify(written));
  data.setData("text/plain", parts.map(({ item }) => stripExt(item.name)).join("\n"));
}

/** The parts on a clipboard; none where anything but parts is there. */
export function takeFrom(data: DataTransfer): CopiedPart[] {
  try {
    const written: { item: JsonValue; mesh?: unknown }[] = JSON.parse(data.getData(KIND) || "[]");
    return written.map(({ item, mesh }) => ({
      item: readable(fromJson(BedItemSchema, item, { ignoreUnknownFields: true })),
      mesh: hash(mesh),
    }));
  } catch {
    return [];
  }
}

/** Anyone can write to the clipboard, and hashes become parts of addresses. */
const hash = (text: unknown) => (/^[0-9a-f]{64}$/.test(String(text)) ? String(text) : "");

const readable = (item: BedItem): BedItem => ({
  ...item,
  previewSha256: hash(item.previewSha256),
  thumbnailSha256: hash(item.thumbnailSha256),
  volumes: item.volumes.map((volume) => ({ ...volume, meshSha256: hash(volume.meshSha256) })),
});

const isSound = (value: unknown): boolean =>
  typeof value === "number"
    ? Number.isFinite(value)
    : typeof value !== "object" || Object.values(value ?? {}).every(isSound);

/** Refuses parts that nothing could draw or slice: their records may hold numbers that are none. */
export function checkNumbers(parts: readonly CopiedPart[]): void {
  const damaged = parts.find(({ item }) => !isSound(item));
  if (damaged)
    throw new Error(
      `Nothing was pasted: ${stripExt(damaged.item.name) || "a part"} is damaged. Copy it once more.`,
    );
}

/**
 * Lets parts that were cut keep the ids that the person gave them, once. On other plates an id is free
 * when those without its part are saved, and nowhere while undo has brought the part back.
 */
export async function withOwnIds(parts: readonly CopiedPart[], to: CutFrom): Promise<PastedPart[]> {
  const taken = parts.map((part) => ({ part, from: cutOwn.get(part.item.id) }));
  for (const { part } of taken) cutOwn.delete(part.item.id);
  try {
    // The cut itself may wait for a layout.
    for (const from of new Set(taken.map(({ from }) => from)))
      await (from === to ? from.allDone() : from?.allSaved());
  } catch (failure) {
    for (const { part, from } of taken) if (from) cutOwn.set(part.item.id, from);
    throw failure;
  }
  const isFree = (uid: string, { plates }: CutFrom) =>
    !plates.some(({ items }) => items.some((item) => item.uid === uid));
  return taken.map(({ part, from }) => ({
    ...part,
    ownId: from !== undefined && isFree(part.item.uid, from),
  }));
}
