/*
 * Answers what clients ask of the library and its tags, and keeps on each entry how many prints of
 * it succeeded and when the last of them began. Most requests go straight on to the modules beside
 * this one. The print counts are made once from all jobs and then carried on from each change to
 * the jobs. They are counted anew only when a print that had succeeded no longer counts as such.
 */
import { create } from "@bufbuild/protobuf";
import {
  type Job,
  JobState,
  LibraryService,
  ListEntriesResponseSchema,
  TagService,
} from "../../protocol";
import { callerOf, type Feature, isBinary, serve } from "../feature";
import type { Quarn } from "../quarn";
import { listJobs } from "../queue/history";
import { filesOf } from "../queue/prints-kept";
import { bring } from "./bringing";
import { checkUpdate } from "./checks";
import { openFile, previewFile } from "./files";
import { followOnshape } from "./following";
import { libraryOf } from "./library";
import { finishReading, readAgain } from "./read-again";
import { seedLibrary } from "./seed";
import { changeTags, tally } from "./tags";
import { bedsWith, updatePart } from "./updates";

const CHECK_MS = 900;

const printsOf = (quarn: Quarn, entryId: string) =>
  listJobs(quarn, { entryId, printerId: "", states: [], text: "", limit: 0, before: 0n }).jobs;

/**
 * A missing job is not done. So one that is deleted after it succeeded counts as undone, and one
 * that is first written as succeeded counts as new.
 */
const isDone = (job?: Job) => job?.state === JobState.SUCCEEDED;

/** Each once, whatever revisions of it were printed together. */
const partsOf = (quarn: Quarn, { id }: Job) => {
  const { sources } = filesOf(quarn).of(id);
  return new Set(sources.map(({ entry }) => entry?.id ?? ""));
};

function countAll(quarn: Quarn): void {
  const prints = new Map<string, { count: number; last: bigint }>();
  for (const job of quarn.jobs.where("state", JobState.SUCCEEDED)) {
    for (const part of partsOf(quarn, job)) {
      const one = prints.get(part) ?? { count: 0, last: 0n };
      one.count += 1;
      // Jobs may come in any order: starts at 50 and then 30 give a count of 2 and a last of 50.
      if (job.startedAt > one.last) one.last = job.startedAt;
      prints.set(part, one);
    }
  }
  for (const entry of quarn.entries.list()) {
    // Entries without prints are written too, with zeros, or a recount would leave their old
    // numbers standing.
    const { count: printCount = 0, last: lastPrintedAt = 0n } = prints.get(entry.id) ?? {};
    quarn.entries.put({ ...entry, printCount, lastPrintedAt });
  }
}

/** Keeps how often each part was printed true. */
function countPrints(quarn: Quarn): void {
  quarn.derive("prints of parts", () => countAll(quarn));
  quarn.records.follow((touched) => {
    const changes = touched.of(quarn.jobs);
    // Which print was the last but one is kept nowhere.
    if (changes.some(({ now, was }) => isDone(was) && !isDone(now))) return countAll(quarn);
    // Here no succeeded print was undone, so adding is enough. After a full count this must not
    // run as well, or prints that ended in the same change would count twice.
    for (const { now: job, was } of changes) {
      // A succeeded job that is written again for another reason was counted before.
      if (!job || !isDone(job) || isDone(was)) continue;
      for (const part of partsOf(quarn, job)) {
        // Got anew for each job: when two prints of a part succeed in one change, a count of 4
        // goes to 5 and then to 6. A part that has left the library is passed over.
        const entry = quarn.entries.get(part);
        if (!entry) continue;
        // `Math.max` throws on a bigint, hence the way through numbers, which is exact for times
        // in milliseconds.
        const last = Math.max(Number(entry.lastPrintedAt), Number(job.startedAt));
        const printCount = entry.printCount + 1;
        quarn.entries.put({ ...entry, printCount, lastPrintedAt: BigInt(last) });
      }
    }
  });
}

export const library: Feature = {
  services: [
    serve(LibraryService, (quarn) => ({
      listEntries: (_, context) => {
        const entries = quarn.entries.list().reverse();
        if (!isBinary(context)) return { entries };
        const answer = create(ListEntriesResponseSchema);
        // The entries go out as the bytes they are kept in, under the number of their field, which
        // spares encoding them again. The reader finds ordinary entries. JSON has no place for
        // such bytes, so those callers get the messages above.
        answer.$unknown = quarn.entries.asKept(
          ListEntriesResponseSchema.field.entries.number,
          entries,
        );
        return answer;
      },
      getEntry: ({ id }) => ({
        entry: libraryOf(quarn).entry(id),
        revisions: libraryOf(quarn).revisions(id),
        jobs: printsOf(quarn, id),
      }),
      bringParts: async ({ parts }, context) => {
        const by = callerOf(quarn, context);
        const brought = [];
        // One after another. If one fails the whole call fails, but those before it stay in the
        // library, as each was written in a change of its own.
        for (const part of parts) brought.push(await bring(quarn, part, by));
        return { parts: brought };
      },
      openFile: async ({ file }) => ({ files: await openFile(quarn, file) }),
      previewFile: async ({ file }) => ({ previewSha256: await previewFile(quarn, file) }),
      checkPartUpdates: async ({ entryIds }) => {
        await quarn.clock.takes(CHECK_MS);
        // The wait is over before the change begins, and all the checks are written together.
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
  seed: seedLibrary,
  start(quarn) {
    finishReading(quarn);
    countPrints(quarn);
    followOnshape(quarn);
  },
};
