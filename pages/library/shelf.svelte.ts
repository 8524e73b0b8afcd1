import { create } from "@bufbuild/protobuf";
import type { UploadResult } from "../../bridge/records";
import { type NewPart, NewPartSchema, type OnshapeRef } from "../../protocol";
import { message } from "../data/formats";
import { live } from "../server/live.svelte";
import { type AskedPart, Bringing, Cancelled, lotName } from "./bringing.svelte";

/** A part chosen in Onshape. */
export interface ChosenPart {
  ref: OnshapeRef;
  name: string;
  copies?: number;
}

/** Where a source of parts puts them: onto a bed, or into the library. */
export interface PartsTarget {
  /** Words for where the parts end up. */
  readonly into: string;
  /** Words for a part that is there. */
  readonly added: string;
  /** The person chooses how many of each. */
  readonly counts: boolean;
  /** Parts that could not be brought in are offered for another try there. */
  readonly offersAgain?: boolean;
  /** The batches on their way. */
  readonly coming: Bringing[];
  addFiles(paths: string[], copies?: number): Promise<void>;
  addOnshape(refs: ChosenPart[]): Promise<void>;
  /** Parts of the library. */
  addEntries?(entries: EntryAsked[], copies?: number): Promise<void>;
}

/** Brings parts into the library alone. */
export class Shelf implements PartsTarget {
  readonly into = "the library";
  readonly added = "In the library";
  readonly counts = false;
  coming = $state.raw<Bringing[]>([]);

  addFiles(paths: string[]): Promise<void> {
    return eachFile(paths, (path, name) =>
      this.bring(async () => [{ part: await filePart(path), name }], name),
    );
  }

  addOnshape(refs: ChosenPart[]): Promise<void> {
    const once = refs.map(({ ref, name }) => ({ ref, name }));
    return this.bring(async () => onshapeParts(once), lotName(refs));
  }

  async bring(ask: () => Promise<AskedPart[]>, name: string): Promise<void> {
    const batch = new Bringing(name);
    this.coming = [...this.coming, batch];
    try {
      await batch.bring(await batch.ready(ask()));
      const failure = batch.failure("in the library");
      if (failure) throw failure;
    } finally {
      this.coming = this.coming.filter((other) => other !== batch);
    }
  }
}

export const shelf = new Shelf();

/** Does something with one file after another; what failed is told together at the end. */
export async function eachFile(
  paths: string[],
  bring: (path: string, name: string) => Promise<void>,
): Promise<void> {
  const failures: string[] = [];
  let stopped: Cancelled | undefined;
  for (const path of paths) {
    const name = path.split(/[/\\]/).at(-1) ?? path;
    try {
      await bring(path, name);
    } catch (error) {
      if (error instanceof Cancelled) {
        stopped = error;
        continue;
      }
      const text = message(error);
      failures.push(text.startsWith(name) ? text : `${name}: ${text}`);
    }
  }
  if (failures.length > 0) throw new Error(failures.join("; "));
  if (stopped) throw stopped;
}

/** Sends a file of this computer to the server; while that is away, as soon as it is back. */
async function sendPart(path: string): Promise<UploadResult> {
  for (;;) {
    try {
      return await window.quarn.sendPart(path);
    } catch (failure) {
      if (!live.problem) throw failure;
      await live.nextConnection();
    }
  }
}

/** A file of this computer, ready to be brought in. */
export async function filePart(path: string, copies = 1): Promise<NewPart> {
  const { size, ...file } = await sendPart(path);
  const value = { ...file, size: BigInt(size) };
  return create(NewPartSchema, { source: { case: "file", value }, copies });
}

export function onshapeParts(refs: ChosenPart[]): AskedPart[] {
  return refs.map(({ ref, name, copies }) => ({
    part: create(NewPartSchema, { source: { case: "onshape", value: ref }, copies: copies || 1 }),
    name,
  }));
}

/** A part of the library, in its newest revision unless another one is named. */
export interface EntryAsked {
  id: string;
  name: string;
  revisionId?: string;
}

export function entryParts(entries: EntryAsked[], copies = 1): AskedPart[] {
  return entries.map(({ id, name, revisionId }) => ({
    part: create(NewPartSchema, { source: { case: "entryId", value: id }, revisionId, copies }),
    name,
  }));
}
