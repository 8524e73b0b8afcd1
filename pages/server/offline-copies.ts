import type { Message } from "@bufbuild/protobuf";
import type { GenMessage } from "@bufbuild/protobuf/codegenv2";
import { BedSchema, EntrySchema, FolderSchema } from "../../protocol";
import { isPanel } from "../data/page-name";
import { decodeList, encodeList, isEqual } from "./long-lists";

// A few lists lie on this computer too, so that a page opens with them before the server has
// answered. Nothing here is ever shown as a failure: without a copy the list is read as usual.

const PAUSE_MS = 3000;
const LATEST_MS = 10_000;

/** How a list is written down. */
export interface Copy<T> {
  key: string;
  encode(list: T): Uint8Array;
  decode(bytes: Uint8Array): Promise<T>;
}

/** A list is written down as the server would answer it. */
const copy = <T extends Message & { id: string }>(
  key: string,
  schema: GenMessage<T>,
): Copy<T[]> => ({
  key,
  encode: (list) => encodeList(schema, list),
  decode: (bytes) => decodeList(schema, bytes),
});

export const COPIES = {
  parts: copy("library/entries", EntrySchema),
  beds: copy("live/beds", BedSchema),
  folders: copy("live/folders", FolderSchema),
};

export function copyFor(key: string): Copy<unknown> | undefined {
  return Object.values<Copy<unknown>>(COPIES).find((copy) => copy.key === key);
}

let owner = "";
let loading: Promise<void> | undefined;
let loaded = false;
/** Copies that nobody has taken yet. */
const held = new Map<string, { at: number; bytes: Uint8Array }>();
/** What each copy on disk holds, by identity. */
const written = new Map<string, unknown>();
/** The same in bytes, while nobody has looked at it. */
const unread = new Map<string, Uint8Array>();
const pending = new Set<string>();

/** Settles once the copies are here, or cannot be had. */
export function ready(): Promise<void> {
  loading ??= load();
  return loading;
}

async function load(): Promise<void> {
  try {
    // The panel shows none of these lists.
    const copies = isPanel() ? undefined : await window.quarn.copies();
    owner = copies?.owner ?? "";
    for (const [key, copy] of Object.entries(copies?.lists ?? {})) held.set(key, copy);
  } catch {
    // No copies then.
  }
  loaded = true;
}

/**
 * Hands over the kept list, once. Its bytes are read when somebody looks at it: most pages open
 * without.
 */
export function restore<T>(
  copy: Copy<T>,
  apply: (read: () => Promise<T | undefined>, at: number) => void,
): void {
  if (!loaded) {
    void ready().then(() => restore(copy, apply));
    return;
  }
  const { key } = copy;
  const found = held.get(key);
  if (!found) return;
  held.delete(key);
  unread.set(key, found.bytes);
  const read = async () => {
    try {
      const list = await copy.decode(found.bytes);
      if (unread.delete(key)) written.set(key, list);
      return list;
    } catch {
      // None, then.
      return undefined;
    }
  };
  apply(read, found.at);
}

/** Keeps what `value` gives a little later, when the page has nothing else to do. */
export function saveSoon<T>(copy: Copy<T>, value: () => T | undefined): void {
  if (!owner || pending.has(copy.key)) return;
  pending.add(copy.key);
  setTimeout(() => whenIdle(() => save(copy, value())), PAUSE_MS);
}

function save<T>(copy: Copy<T>, value: T | undefined): void {
  pending.delete(copy.key);
  if (!owner || value === undefined) return;
  try {
    const bytes = written.get(copy.key) === value ? undefined : copy.encode(value);
    const isOnDisk = !bytes || isEqual(bytes, unread.get(copy.key));
    window.quarn.keepCopy(owner, copy.key, isOnDisk ? undefined : bytes);
    written.set(copy.key, value);
    unread.delete(copy.key);
  } catch {
    // The list is read from the server next time.
  }
}

function whenIdle(work: () => void): void {
  if ("requestIdleCallback" in globalThis) requestIdleCallback(work, { timeout: LATEST_MS });
  else setTimeout(work);
}
