/*
 * Ties the library and tag services to the functions that do their work, handing the same quarn to
 * each. Most calls are passed straight on; reading a revision again is done here, as a task that
 * outlives the call and leaves its outcome in the revision's state.
 */
import { DeriveState, LibraryService, TagService, TaskKind } from "../../../protocol";
import { callerOf, type Part, serve } from "../part";
import type { Quarn } from "../quarn";
import { tasksOf } from "../rest/tasks";
import { bring, shapeIn } from "./bringing";
import { openFile, previewFile } from "./files";
import { libraryOf } from "./library";
import { derive, shapesOf } from "./reading";
import { changeTags, tally } from "./tags";
import { bedsWith, checkUpdate, updatePart } from "./updates";

const CHECK_MS = 900;

/** Reads the newest revision's mesh and picture from its file once more, behind the answer. */
function readAgain(quarn: Quarn, entryId: string): void {
  const library = libraryOf(quarn);
  const { name, latest } = library.entry(entryId);
  if (!latest) return;
  // The empty default wipes the error of an earlier try as soon as the state moves on.
  const tell = (deriveState: DeriveState, deriveError = "") =>
    library.amend(entryId, (revision) => Object.assign(revision, { deriveState, deriveError }));
  tell(DeriveState.PENDING);
  // Without a source file the shape comes from the STL that was kept as the preview.
  const source = library.source(latest.id);
  const work = async () => {
    const soup = source
      ? shapeIn(source.name, await quarn.blobs.read(source.sha256))
      : await shapesOf(quarn).read(latest.previewSha256);
    const derived = await derive(quarn, soup);
    // The new hashes and measures are stored before the state turns to DONE, so nobody who sees
    // DONE finds the old ones.
    library.amend(entryId, ({ mesh: _, ...revision }) => Object.assign(revision, derived));
    tell(DeriveState.DONE);
  };
  // Nothing waits for this run: the call has its answer at once, and a failure is told through the
  // revision, not to the caller.
  tasksOf(quarn)
    .run({ kind: TaskKind.READ_PART, name, entryId }, work, true)
    .catch((error: Error) => tell(DeriveState.FAILED, error.message));
}

export const library: Part = {
  services: [
    serve(LibraryService, (quarn) => ({
      listEntries: () => ({ entries: quarn.entries.list().reverse() }),
      getEntry: ({ id }) => ({
        entry: libraryOf(quarn).entry(id),
        revisions: libraryOf(quarn).revisions(id),
        jobs: [],
      }),
      bringParts: async ({ parts }) => {
        const brought = [];
        // One after another, which keeps the answers in the order of the request. If one fails the
        // call fails, but the parts before it have been brought in.
        for (const part of parts) brought.push(await bring(quarn, part));
        return { parts: brought };
      },
      openFile: async ({ file }) => ({ files: await openFile(quarn, file) }),
      previewFile: async ({ file }) => ({ previewSha256: await previewFile(quarn, file) }),
      checkPartUpdates: async ({ entryIds }) => {
        await quarn.clock.takes(CHECK_MS);
        // The waiting is over before the change begins, since the function given to it runs
        // without a pause.
        const entries = quarn.change(() =>
          entryIds.map((id) => checkUpdate(quarn, libraryOf(quarn).entry(id))),
        );
        return { entries };
      },
      listPartBeds: ({ entryId }) => ({ beds: bedsWith(quarn, entryId) }),
      updatePart: ({ entryId, bedIds }, context) =>
        updatePart(quarn, entryId, bedIds, callerOf(quarn, context)),
      rederiveRevision: ({ entryId }) => {
        readAgain(quarn, entryId);
        return {};
      },
    })),
    serve(TagService, (quarn) => ({
      listTags: () => ({
        tags: tally(quarn, ({ tags }) => tags),
        addedBy: tally(quarn, ({ addedBy }) => [addedBy]),
      }),
      changeTags: (change) => ({ tagged: changeTags(quarn, change) }),
    })),
  ],
};
