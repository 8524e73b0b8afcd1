/*
 * Derives the mesh and pictures of a stored revision anew, as a task in the background. A revision
 * stands in the table of open readings from the request until `end` stores its result or failure.
 * That table turns away a second request meanwhile, and after a restart it tells `finishReading`
 * what to start again. Results are stored by revision id, so newer revisions may arrive while one
 * is read.
 */
import { create } from "@bufbuild/protobuf";
import {
  DeriveState,
  type Revision,
  RevisionMeshSchema,
  TaskKind,
  TaskState,
} from "../../protocol";
import { tasksOf } from "../notices/tasks";
import { once } from "../once";
import { partAt, shapeAt } from "../onshape/documents";
import type { Quarn } from "../quarn";
import { refusal, sentenceOf } from "../refusals";
import { plain } from "../table";
import { libraryOf } from "./library";
import { fileReaders } from "./reader-process";
import { type Derived, derive } from "./reading";

/** The revisions that are being read, also over a restart. */
const openOf = once((quarn) =>
  quarn.records.table("revisions to read", plain<{ id: string; entryId: string }>()),
);

/** Reads a revision's mesh and picture from its file once more, behind the answer. */
export function readAgain(
  quarn: Quarn,
  entryId: string,
  revision = libraryOf(quarn).entry(entryId).latest,
): void {
  // The row must be written before the reading starts; otherwise a program that ends in between
  // would forget it.
  if (!revision || openOf(quarn).has(revision.id)) return;
  openOf(quarn).put({ id: revision.id, entryId });
  read(quarn, entryId, revision);
}

/** The same file came again: what could not be read of it is whole. */
export function noteRead(quarn: Quarn, entryId: string, { id, deriveState }: Revision): void {
  if (deriveState !== DeriveState.FAILED) return;
  libraryOf(quarn).amend(entryId, id, { deriveState: DeriveState.DONE, deriveError: "" });
  quarn.records.afterwards(() => forgetFailed(quarn, entryId));
}

/**
 * Goes by part and not by revision: failed tasks for any revision of this part are dropped.
 */
const forgetFailed = (quarn: Quarn, entryId: string) =>
  tasksOf(quarn).drop((old) => old.entryId === entryId && old.state === TaskState.FAILED);

/** Reads what was not done when the program last ended. */
export function finishReading(quarn: Quarn): void {
  for (const { id, entryId } of openOf(quarn).list()) {
    const revision = libraryOf(quarn).revision(entryId, id);
    if (revision) read(quarn, entryId, revision);
  }
}

async function derivedAgain(
  quarn: Quarn,
  { id, previewSha256, onshape }: Revision,
  name: string,
): Promise<Derived> {
  // The original file comes first, then the STL made from it. The first one present decides: if it
  // cannot be read, that error stands and Onshape is not tried.
  const files = [libraryOf(quarn).source(id), { name: `${name}.stl`, sha256: previewSha256 }];
  const file = files.find((one) => one && quarn.blobs.has(one.sha256));
  if (file) return (await fileReaders(quarn).read("part", file)).derived;
  const taken = onshape && partAt(onshape);
  if (taken) return derive(quarn, shapeAt(taken));
  throw refusal(`The file of ${name} is gone: bring the part in again`);
}

function read(quarn: Quarn, entryId: string, revision: Revision): void {
  const { id } = revision;
  const library = libraryOf(quarn);
  const { name } = library.entry(entryId);
  const end = (told: Partial<Revision>) =>
    quarn.change(() => {
      // Removed in the same change that stores the outcome, so no restart finds one without the
      // other.
      openOf(quarn).delete(id);
      library.amend(entryId, id, told);
    });
  library.amend(entryId, id, { deriveState: DeriveState.PENDING, deriveError: "" });
  const work = async () => {
    const { mesh, ...files } = await derivedAgain(quarn, revision, name);
    end({ ...files, mesh: create(RevisionMeshSchema, mesh), deriveState: DeriveState.DONE });
  };
  quarn.records.afterwards(() => {
    // What is tried again has not failed.
    forgetFailed(quarn, entryId);
    tasksOf(quarn)
      .run({ kind: TaskKind.READ_PART, name, entryId }, work, true)
      .catch((error) => {
        // Closing is no failure of the file. The row stays in the table, and the next start reads
        // the revision again.
        if (quarn.isClosed) return;
        end({ deriveState: DeriveState.FAILED, deriveError: sentenceOf(error) });
      });
  });
}
