import { create } from "@bufbuild/protobuf";
import {
  DeriveState,
  type Revision,
  RevisionMeshSchema,
  TaskKind,
  TaskState,
} from "../../../protocol";
import { tasksOf } from "../notices/tasks";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { plain } from "../records";
import { sentenceOf } from "../refusals";
import { libraryOf } from "./library";
import { fileReaders } from "./reader-process";

/** The revisions that are being read, also over a restart. */
const openOf = once((quarn) =>
  quarn.records.table("revisions to read", plain<{ id: string; entryId: string }>()),
);

/** Reads the newest revision's mesh and picture from its file once more, behind the answer. */
export function readAgain(quarn: Quarn, entryId: string): void {
  const { latest } = libraryOf(quarn).entry(entryId);
  if (!latest || openOf(quarn).has(latest.id)) return;
  openOf(quarn).put({ id: latest.id, entryId });
  read(quarn, entryId, latest);
}

/** Reads what was not done when the program last ended. */
export function finishReading(quarn: Quarn): void {
  for (const { id, entryId } of openOf(quarn).list()) {
    const revision = libraryOf(quarn).revision(entryId, id);
    if (revision) read(quarn, entryId, revision);
  }
}

function read(quarn: Quarn, entryId: string, { id, previewSha256 }: Revision): void {
  const library = libraryOf(quarn);
  const { name } = library.entry(entryId);
  const end = (told: Partial<Revision>) =>
    quarn.change(() => {
      openOf(quarn).delete(id);
      library.amend(entryId, id, told);
    });
  library.amend(entryId, id, { deriveState: DeriveState.PENDING, deriveError: "" });
  // What is tried again has not failed.
  tasksOf(quarn).drop((old) => old.entryId === entryId && old.state === TaskState.FAILED);
  const work = async () => {
    const file = library.source(id) ?? { name: `${name}.stl`, sha256: previewSha256 };
    const { mesh, ...files } = await fileReaders(quarn).read("part", file);
    end({ ...files, mesh: create(RevisionMeshSchema, mesh), deriveState: DeriveState.DONE });
  };
  tasksOf(quarn)
    .run({ kind: TaskKind.READ_PART, name, entryId }, work, true)
    .catch((error) => {
      if (quarn.isClosed) return;
      end({ deriveState: DeriveState.FAILED, deriveError: sentenceOf(error) });
    });
}
