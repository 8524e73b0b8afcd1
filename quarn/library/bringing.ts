/*
 * Takes a part into the library from a handed-in file or from Onshape, or looks up one that is
 * there already, and answers with the same kind of message each time. What has to be read is read
 * first, as a task and outside any change, since it takes time. Only then are the entry, its
 * revision and what belongs to them written, in one change, so that nobody sees half of it.
 * Whether the part is known already is asked inside that change too, not before the wait.
 */
import { create } from "@bufbuild/protobuf";
import { isPartFile, stripExt } from "../../bridge/file-names";
import {
  type BroughtPart,
  BroughtPartSchema,
  type Entry,
  type FileRef,
  type NewPart,
  type OnshapeRef,
  TaskKind,
} from "../../protocol";
import { withdraw } from "../notices/notifications";
import { tasksOf } from "../notices/tasks";
import { microversionOf, nameOf, partAt, shapeAt } from "../onshape/documents";
import { registrationOf } from "../onshape/registry";
import type { Quarn } from "../quarn";
import { found, invalid } from "../refusals";
import { hasRegistry } from "../settings/settings";
import { checkUpdate } from "./checks";
import { libraryOf, placeOf } from "./library";
import { noteRead } from "./read-again";
import { fileReaders } from "./reader-process";
import { derive, kindOf } from "./reading";

const READ_MS = 700;
const EXPORT_MS = 2500;

/**
 * The revision id matters only for an entry, and `by` only for Onshape, as a file tells itself
 * which device it came from. A source that is not set ends in the refusal below.
 */
export function bring(quarn: Quarn, part: NewPart, by: string): Promise<BroughtPart> {
  const { source } = part;
  if (source.case === "file") return bringFile(quarn, source.value);
  if (source.case === "onshape") return bringOnshape(quarn, source.value, by);
  if (source.case === "entryId") return bringEntry(quarn, source.value, part.revisionId);
  throw invalid("No part was named");
}

/**
 * The name is checked before the task begins, so a file of the wrong kind is refused without being
 * read.
 */
async function bringFile(quarn: Quarn, file: FileRef): Promise<BroughtPart> {
  if (!isPartFile(file.name)) throw invalid(`${file.name} is not a part quarn takes`);
  const task = { kind: TaskKind.READ_PART, name: file.name };
  return tasksOf(quarn).run(task, async ({ takes }) => {
    const { derived, hasSettings } = await fileReaders(quarn).read("part", file);
    await takes(READ_MS);
    // Looking up and adding stay in one change: two readings of the same file that end together
    // could otherwise both find nothing and add it twice.
    const part = quarn.change(() => {
      const library = libraryOf(quarn);
      const revision = {
        ...derived,
        size: BigInt(quarn.blobs.size(file.sha256)),
        file: { sha256: file.sha256, name: file.name },
      };
      const known = library.fromFile(file);
      const place = placeOf(file.device, file.path);
      // Say the file at its own place went from shape A, revision 1, to shape B, revision 2. A
      // copy of A from another folder is answered with revision 1 and adds nothing, while A back
      // at its own place goes on to `revise`.
      const had = known && library.withShape(known.id, derived.previewSha256);
      if (had) noteRead(quarn, known.id, had);
      // An old copy from another folder is the revision that it was.
      if (had && known.path !== place)
        return brought(library.entry(known.id), library.revision(known.id, had.id));
      // What the file at its own place holds now is the newest, also when it was changed back.
      if (known) return brought(library.revise(known.id, revision).entry);
      const path = place || file.name;
      const entry = { name: file.name, kind: kindOf(file.name), path, addedBy: file.device };
      return brought(library.add(entry, revision));
    });
    // This is told of the file just read and is not part of the revision written above.
    return { ...part, hasSettings };
  });
}

async function bringOnshape(quarn: Quarn, ref: OnshapeRef, by: string): Promise<BroughtPart> {
  const task = { kind: TaskKind.EXPORT_ONSHAPE, name: ref.partName || "A part" };
  return tasksOf(quarn).run(task, async ({ takes }) => {
    const taken = found(partAt(ref), "the part in Onshape");
    const { doc, state } = taken;
    const derived = await derive(quarn, shapeAt(taken));
    await takes(EXPORT_MS);
    return quarn.change(() => {
      const library = libraryOf(quarn);
      const revision = {
        ...derived,
        onshape: { ...ref, microversion: microversionOf(doc, state) },
        registration: hasRegistry(quarn) ? registrationOf(taken) : undefined,
      };
      // Neither workspace nor version is asked for, so the same part taken from another workspace
      // becomes a revision of the entry it has, not a second entry.
      const known = library.fromOnshape(
        ref.documentId,
        ref.elementId,
        ref.partId,
        ref.configuration,
      );
      // It is followed from now on where it was taken this time.
      const from = { name: nameOf(taken), onshape: ref };
      const entry = known
        ? library.revise(known.id, revision).entry
        : library.add({ ...from, addedBy: by }, revision);
      // That it has changed is no news any more.
      withdraw(quarn, ({ entryId, kind }) => entryId === entry.id && kind === "update");
      // `checkUpdate` compares with the microversion of the entry's latest revision, so the
      // revision has to be written before. It also puts the entry, which is how a known one gets
      // its new name and place.
      return brought(checkUpdate(quarn, { ...entry, ...from }));
    });
  });
}

/**
 * Without a revision id the newest is meant.
 */
async function bringEntry(quarn: Quarn, entryId: string, revisionId: string): Promise<BroughtPart> {
  const library = libraryOf(quarn);
  const entry = library.entry(entryId);
  if (!revisionId) return brought(entry);
  return brought(entry, found(library.revision(entryId, revisionId), "the revision"));
}

/**
 * An entry without any revision gets an empty mesh hash instead of failing.
 */
const brought = (entry: Entry, revision = entry.latest) =>
  create(BroughtPartSchema, {
    entry,
    revision,
    meshSha256: revision?.previewSha256 ?? "",
    meshName: `${stripExt(entry.name)}.stl`,
  });
