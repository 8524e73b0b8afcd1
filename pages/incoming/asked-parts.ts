import { create } from "@bufbuild/protobuf";
import { BEYOND_REACH } from "../../bridge/beyond-reach";
import { type FileRef, FileRefSchema, type NewPart, NewPartSchema } from "../../protocol";
import { message, reasonFor } from "../data/formats";
import { toast } from "../kit/floating/toasts.svelte";
import { type AskedPart, Cancelled, type Lot, SomeFailed } from "./bringing.svelte";
import type { ChosenPart, EntryAsked } from "./parts-target";

/** Since when files wait for a server that cannot be reached: all of them together, not each anew. */
let awaySince: number | undefined;

/** Does something with one file after another, until one is stopped; what failed is told together at the end. */
export async function eachFile(
  paths: string[],
  bring: (path: string, name: string, lot: Lot) => Promise<void>,
): Promise<void> {
  const failures: string[] = [];
  const partless: number[] = [];
  let done = 0;
  let where = "";
  let stopped: Cancelled | undefined;
  const shapesOnly: string[] = [];
  awaySince = undefined;
  for (const [before, path] of paths.entries()) {
    const name = path.split(/[/\\]/).at(-1) ?? path;
    try {
      await bring(path, name, { done, failed: failures.length, of: paths.length, shapesOnly });
      done++;
    } catch (error) {
      if (error instanceof Cancelled) {
        stopped = error;
        break;
      }
      const partFailed = error instanceof SomeFailed;
      const reasons = partFailed ? error.reasons : [message(error)];
      failures.push(...reasons.map((why) => reasonFor(name, why)));
      if (!partFailed) continue;
      partless.push(before);
      where ||= error.where;
    }
  }
  if (shapesOnly.length > 0) toast({ text: importWords(shapesOnly), ms: READING_MS });
  if (failures.length > 0) {
    if (partless.length < failures.length) throw new Error(failures.join("; "));
    throw SomeFailed.of(paths.length, partless, failures, stopped ? "" : where);
  }
  if (stopped) throw stopped;
}

/** A sentence takes longer to read than a word or two. */
const READING_MS = 8000;

/** Says how projects that came as shapes alone keep all that they have. */
function importWords(projects: string[]): string {
  const [only, ...others] = projects;
  const [beds, they] =
    others.length === 0
      ? ["a bed", `${only} keeps its`]
      : ["beds", `the ${projects.length} projects keep their`];
  return `Imported as ${beds} (Import 3MF, under Beds), ${they} colors, supports and settings.`;
}

/** How long files wait for a server that cannot be reached, and how often one is tried meanwhile. */
const PATIENCE_MS = 180_000;
const AGAIN_MS = 5000;

/** Sends a file of this computer to the server; while that cannot be reached, again for some minutes. */
export async function sendPart(path: string): Promise<FileRef> {
  for (;;) {
    try {
      const { size, ...file } = await window.quarn.sendPart(path);
      awaySince = undefined;
      return create(FileRefSchema, { ...file, size: BigInt(size) });
    } catch (failure) {
      if (!message(failure).includes(BEYOND_REACH)) throw failure;
      awaySince ??= performance.now();
      if (performance.now() - awaySince > PATIENCE_MS) throw failure;
      await new Promise((go) => setTimeout(go, AGAIN_MS));
    }
  }
}

/** A file of this computer, ready to be brought in. */
export async function filePart(path: string, copies = 1): Promise<NewPart> {
  const value = await sendPart(path);
  return create(NewPartSchema, { source: { case: "file", value }, copies });
}

export function onshapeParts(refs: ChosenPart[]): AskedPart[] {
  return refs.map(({ ref, name, copies }) => ({
    part: create(NewPartSchema, { source: { case: "onshape", value: ref }, copies: copies || 1 }),
    name,
  }));
}

export function entryParts(entries: EntryAsked[], copies = 1): AskedPart[] {
  return entries.map(({ id, name, revisionId }) => ({
    part: create(NewPartSchema, { source: { case: "entryId", value: id }, revisionId, copies }),
    name,
  }));
}
