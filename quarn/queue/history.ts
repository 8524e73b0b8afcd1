/*
 * Answers questions about prints: a filtered page of them, one in full, and the copies found by
 * the id engraved in them. What `filesOf` keeps beside a job links it by id to its slice and
 * revisions, and each answer fills in present names and titles as it is made. The searches by
 * engraved id group jobs by slice first, then put printed slices ahead of unprinted ones. Queued
 * prints whose bed is deleted are left out of all these answers.
 */
import type {
  Entry,
  GetJobResponse,
  Job,
  JobState,
  PrinterBuildPlate,
  Revision,
  Slice,
  UidMatch,
} from "../../protocol";
import { fold, having, wordsIn } from "../../rules/search-words";
import { UID_MIN, uidLetters } from "../../rules/uids";
import { libraryOf } from "../library/library";
import { UNNAMED_SIDES } from "../printers/build-plates";
import { nameOfPrinter } from "../printers/former";
import { pageOf } from "../printers/log";
import type { Quarn } from "../quarn";
import { found } from "../refusals";
import { isHidden } from "./order";
import { filesOf } from "./prints-kept";

/** A job with what its bed is called now. */
export function shown(quarn: Quarn, job: Job): Job {
  const bed = quarn.beds.get(job.bedId);
  // A slice held by the job wins over the bed's summary, so slicing the bed anew does not change
  // what such a print shows.
  return {
    ...job,
    bedTitle: bed?.title ?? "",
    slice: job.slice ?? bed?.summary,
    printerName: nameOfPrinter(quarn, job.printerId),
  };
}

/**
 * A start of 0n counts as not started, so such a print is dated by when it was queued. Filter,
 * sort and paging must share this time, or pages would skip or repeat prints.
 */
const timeOf = ({ startedAt, queuedAt }: Job) => Number(startedAt || queuedAt);

/**
 * What is said of a build plate when these words are looked for. Nearly all have "Plate" in their type:
 * that finds one only beside another word of it.
 */
function saidOf({ name, type, sideName }: PrinterBuildPlate, words: readonly string[]): string[] {
  const ownWords = fold(type).replace("plate", "");
  return [
    name,
    words.some((word) => ownWords.includes(word)) ? type : "",
    UNNAMED_SIDES.some((unnamed) => unnamed === sideName) ? "" : sideName,
  ];
}

/** Finds prints of which every word is said somewhere, or whose engraved ids hold the text. */
function finder(quarn: Quarn, text: string): (job: Job) => boolean {
  const says = having(text);
  const words = wordsIn(text);
  const letters = uidLetters(text);
  const holds = ({ instances }: Slice) =>
    instances.some(({ uid }) => uidLetters(uid).includes(letters));
  // Gathered once for the whole search, not anew for each job. Text with fewer than UID_MIN
  // letters matches no engraved id.
  const engraved = new Set(
    letters.length < UID_MIN ? [] : quarn.slices.list().flatMap((it) => (holds(it) ? it.id : [])),
  );
  return (job) => {
    const said = [
      job.name,
      quarn.beds.get(job.bedId)?.title,
      job.note,
      job.failure,
      ...(job.buildPlate ? saidOf(job.buildPlate, words) : []),
      nameOfPrinter(quarn, job.printerId),
      ...(job.slice?.parts.map(({ name }) => name) ?? []),
    ];
    // One joined text lets the words be spread over several fields; a missing title or name only
    // adds an empty line.
    if (says(said.join("\n"))) return true;
    return engraved.size > 0 && engraved.has(filesOf(quarn).of(job.id).slice?.id ?? "");
  };
}

/**
 * An empty string, an empty list or a zero switches its condition off, and a limit of 0 asks for
 * as many as there are.
 */
export interface Filter {
  printerId: string;
  entryId: string;
  states: JobState[];
  text: string;
  limit: number;
  before: bigint;
}

/** A page of the prints, newest first; `nextBefore` asks for the next. */
export function listJobs(quarn: Quarn, asked: Filter): { jobs: Job[]; nextBefore: bigint } {
  const { printerId, entryId, states, text, limit, before } = asked;
  const files = filesOf(quarn);
  const isFound = text.trim() ? finder(quarn, text) : () => true;
  const jobs = quarn.jobs
    .list()
    .filter(
      (job) =>
        (!printerId || job.printerId === printerId) &&
        (!states.length || states.includes(job.state)) &&
        (!before || timeOf(job) < Number(before)) &&
        (!entryId || files.of(job.id).sources.some(({ entry }) => entry?.id === entryId)) &&
        isFound(job) &&
        !isHidden(quarn, job),
    )
    .map((job) => ({ job, at: timeOf(job) }))
    .sort((a, b) => b.at - a.at);
  const { page, rest } = pageOf(jobs, limit || jobs.length, ({ at }) => at);
  // The time of the page's last print becomes the next cut, which is strict: after prints at 900
  // and 700, 700n admits only those below 700. 0n says that nothing is left.
  return {
    jobs: page.map(({ job }) => shown(quarn, job)),
    nextBefore: rest ? BigInt(page.at(-1)?.at ?? 0) : 0n,
  };
}

export function getJob(quarn: Quarn, id: string): GetJobResponse {
  const asked = quarn.jobs.get(id);
  // A queued print whose bed is deleted is refused just like an unknown id.
  const job = found(asked && !isHidden(quarn, asked) ? asked : undefined, "the print");
  const files = filesOf(quarn);
  const kept = files.of(id);
  const { frames, checks } = files.seenOf(id);
  const library = libraryOf(quarn);
  const bed = quarn.beds.get(job.bedId);
  // Each retry stores the id of the very first try, not of the one before it. If B retries A and C
  // retries B, all three give A here, and so they are found together.
  const first = files.firstTry(id);
  const tries = quarn.jobs
    .by("bedId", job.bedId)
    .filter((one) => files.firstTry(one.id) === first && !isHidden(quarn, one));
  // What is kept holds little more than ids, so it is spread first and the fuller fields below
  // replace it.
  return {
    ...kept,
    frames,
    checks,
    job: shown(quarn, job),
    slice: quarn.slices.get(kept.slice?.id || bed?.sliceId || ""),
    sources: kept.sources.flatMap((source) => {
      const entry = quarn.entries.get(source.entry?.id ?? "");
      const revision = entry && library.revision(entry.id, source.revision?.id ?? "");
      // A source whose part or revision is gone drops out of the list instead of failing the whole
      // answer.
      return revision ? [{ ...source, entry, revision }] : [];
    }),
    attempts: tries
      .sort((a, b) => a.attempt - b.attempt)
      .map(({ id: job, attempt, state, queuedAt, startedAt }) => ({
        $typeName: "quarn.v1.JobAttempt",
        id: job,
        attempt,
        state,
        queuedAt,
        startedAt,
      })),
  };
}

/** The part and the revision that a copy is of. */
function originOf(quarn: Quarn, revisionId: string): { entry?: Entry; revision?: Revision } {
  const library = libraryOf(quarn);
  for (const entry of quarn.entries.list()) {
    const revision = library.revision(entry.id, revisionId);
    if (revision) return { entry, revision };
  }
  // Callers take both fields as optional, so a copy whose revision no entry has is still found,
  // only without its name and picture.
  return {};
}

/** What was printed first, each newest first: a bed that is sliced anew holds the same copies again. */
function inOrder(slices: Slice[], prints: ReadonlyMap<string, Job[]>): Slice[] {
  const printed = ({ id }: Slice) => Number(prints.has(id));
  // Printed counts 1 and unprinted 0, so a printed slice comes first however old it is; the
  // creation time decides only between equals.
  return slices.sort((a, b) => printed(b) - printed(a) || Number(b.createdAt - a.createdAt));
}

/** Copies whose engraved id holds these letters, each once. */
export function searchUids(
  quarn: Quarn,
  text: string,
  limit: number,
): Omit<UidMatch, "$typeName">[] {
  const letters = uidLetters(text);
  if (letters.length < UID_MIN) return [];
  const prints = printsBySlice(quarn);
  const matches = new Map<string, Omit<UidMatch, "$typeName">>();
  for (const slice of inOrder(quarn.slices.list(), prints)) {
    for (const { uid, revisionId } of slice.instances) {
      // The first slice with an id wins. As printed slices come first, a copy keeps its print even
      // when a newer, unprinted slice holds the same id.
      if (!uidLetters(uid).includes(letters) || matches.has(uid)) continue;
      // Copies are counted from 0 within their own revision: in a slice with revisions A, B, A,
      // the third instance is copy 1.
      const same = slice.instances.filter((one) => one.revisionId === revisionId);
      const { entry, revision } = originOf(quarn, revisionId);
      const [job] = prints.get(slice.id) ?? [];
      matches.set(uid, {
        uid,
        name: entry?.name ?? "",
        copy: same.findIndex((one) => one.uid === uid),
        thumbnailSha256: revision?.thumbnailSha256 ?? "",
        state: job?.state ?? 0,
        printedAt: job?.startedAt ?? 0n,
        printerId: job?.printerId ?? "",
        printerName: nameOfPrinter(quarn, job?.printerId ?? ""),
      });
      // The size is at least 1 here, so a limit of 0 is never met and all matches come back.
      if (matches.size === limit) return [...matches.values()];
    }
  }
  return [...matches.values()];
}

/** The prints made from each slice, newest first. */
function printsBySlice(quarn: Quarn): Map<string, Job[]> {
  const prints = new Map<string, Job[]>();
  for (const { job: { id = "" } = {}, slice } of filesOf(quarn).details.list()) {
    const job = quarn.jobs.get(id);
    // Details can outlast their job, and a print whose sources were forgotten has no slice;
    // neither can be grouped.
    if (!job || !slice?.id || isHidden(quarn, job)) continue;
    const known = prints.get(slice.id);
    if (known) known.push(job);
    else prints.set(slice.id, [job]);
  }
  // `searchUids` takes the first job of a list as the latest print, so it relies on this order.
  for (const jobs of prints.values()) jobs.sort((a, b) => timeOf(b) - timeOf(a));
  return prints;
}

/** Everything about one printed copy, by the id cut into it. */
export function lookupUid(quarn: Quarn, typed: string) {
  const letters = uidLetters(typed);
  // The whole id must match here, while `searchUids` is content with a part of it.
  const holds = ({ instances }: Slice) => instances.some(({ uid }) => uidLetters(uid) === letters);
  const prints = printsBySlice(quarn);
  const slices = inOrder(quarn.slices.list().filter(holds), prints);
  const jobs = slices.flatMap(({ id }) => prints.get(id) ?? []);
  // Typed text without usable letters is refused even if a slice matched it. The answer shows the
  // first slice, but its jobs come from every slice that holds the id.
  const slice = found(letters ? slices[0] : undefined, `a part with the id ${typed.toUpperCase()}`);
  const instance = slice.instances.find(({ uid }) => uidLetters(uid) === letters);
  return {
    ...originOf(quarn, instance?.revisionId ?? ""),
    slice,
    instance,
    jobs: jobs.map((job) => shown(quarn, job)),
  };
}
