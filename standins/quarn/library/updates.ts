/*
 * Finds out whether parts taken from Onshape have changed there, and moves beds onto the new
 * shape. checkUpdate stores the news in the entry; updatePart reads the version to take from it,
 * brings the part in as a revision, and goes through the chosen beds. A bed that cannot be moved
 * is reported with its reason while the others go on. bedsWith tells beforehand which beds hold
 * the part and how far behind they are.
 */
import { create } from "@bufbuild/protobuf";
import {
  type Bed,
  type BedItem,
  BedState,
  type Entry,
  JobState,
  type MovedBed,
  MovedBedSchema,
  type NewPart,
  NewPartSchema,
  type OnshapeRef,
  type PartBed,
  PartBedSchema,
  type PartUpdate,
  PartUpdateSchema,
  type Revision,
  type RevisionMesh,
  Size3Schema,
} from "../../../protocol";
import { plateOf } from "../beds/plates";
import { setsOf } from "../beds/sets";
import { withdraw } from "../notices/notifications";
import { newsOf } from "../onshape/documents";
import { madeAt } from "../onshape/edits";
import type { Quarn } from "../quarn";
import { invalid, sentenceOf } from "../refusals";
import { apart } from "../threads";
import { bring } from "./bringing";
import { libraryOf } from "./library";
import { shapesOn } from "./reading";

/** Asks Onshape what has become of a part since it was taken. */
export function checkUpdate(quarn: Quarn, entry: Entry): Entry {
  // The newest revision may have been taken later than the entry was made, so its reference goes
  // first. An entry with neither is given back unchanged and is not stored.
  const taken = entry.latest?.onshape ?? entry.onshape;
  if (!taken) return entry;
  const now = BigInt(quarn.clock.now());
  return quarn.entries.put({ ...entry, update: updateOf(quarn, taken, now) });
}

/** What Onshape says of a part that was taken there. */
export function updateOf(quarn: Quarn, taken: OnshapeRef, checkedAt: bigint): PartUpdate {
  const { gone, changed, doc, since, version } = newsOf(taken);
  // A part that has not changed, or whose document is not known, gets 0 as the time of its change.
  const changedAt = changed && doc ? madeAt(quarn, doc, since) : 0n;
  return create(PartUpdateSchema, { checkedAt, gone, changed, changedAt, ...version });
}

const copiesOn = (bed: Bed, entryId: string) =>
  bed.items.filter((item) => item.entryId === entryId);

export function bedsWith(quarn: Quarn, entryId: string): PartBed[] {
  const newest = libraryOf(quarn).entry(entryId).latest?.number ?? 0;
  return quarn.beds
    .list()
    .filter((bed) => copiesOn(bed, entryId).length > 0)
    .map((bed) => {
      const copies = copiesOn(bed, entryId);
      // Copies on one bed may be of different revisions, and the oldest speaks for the bed: with
      // copies of 2 and 4 and 4 as the newest, it shows 2 and counts as behind. A number of 0
      // never counts as behind.
      const revisionNumber = Math.min(...copies.map((item) => item.revisionNumber));
      // Jobs that did not succeed are left out, and the 0 among the times below stands in when
      // none is left.
      const printed = quarn.jobs
        .by("bedId", bed.id)
        .filter(({ state }) => state === JobState.SUCCEEDED);
      return create(PartBedSchema, {
        bedId: bed.id,
        title: bed.title,
        folder: quarn.folders.get(bed.folderId)?.name ?? "",
        updatedAt: bed.updatedAt,
        state: bed.state,
        queued: bed.queued,
        printed: bed.printed,
        lastPrintedAt: BigInt(Math.max(0, ...printed.map(({ endedAt }) => Number(endedAt)))),
        revisionNumber,
        behind: revisionNumber > 0 && revisionNumber < newest,
        // What is still to be printed is most likely wanted in its new shape.
        suggested: bed.state === BedState.QUEUED || bed.state === BedState.HELD,
        copies: copies.length,
      });
    })
    .sort((a, b) => Number(b.updatedAt - a.updatedAt));
}

/** Brings in the part as it now is in Onshape, and puts it on these beds in the old one's place. */
export async function updatePart(quarn: Quarn, entryId: string, bedIds: string[], by: string) {
  const library = libraryOf(quarn);
  const was = library.entry(entryId);
  // Has to be read before the part is brought in. If the newest revision still has this id
  // afterwards, nothing new was created.
  const before = was.latest?.id;
  const { entry = was } = await bring(quarn, newest(was));
  const revision = entry.latest;
  const beds: MovedBed[] = [];
  // One bed at a time, because beds of one group are saved together: each move must start from
  // what the one before has saved.
  for (const id of bedIds) beds.push(await moveBed(quarn, id, entryId, revision, by));
  const created = revision?.id !== before;
  // That it has changed is no news any more.
  quarn.change(() =>
    withdraw(quarn, (notice) => notice.entryId === entryId && notice.kind === "update"),
  );
  // The entry is read afresh, since the one from before lacks the new revision.
  return { created, revision, beds, entry: checkUpdate(quarn, library.entry(entryId)) };
}

/** The part as a person would take it from Onshape now. */
function newest({ onshape: ref, update }: Entry): NewPart {
  if (!ref) throw invalid("This part did not come from Onshape");
  // The version found by the last check replaces the one the part was taken from; without one, the
  // old reference stands. The microversion of the old take is not carried over.
  const version = update?.versionId
    ? { versionId: update.versionId, versionName: update.versionName }
    : {};
  const value = { ...ref, ...version, microversion: "" };
  return create(NewPartSchema, { source: { case: "onshape", value } });
}

async function moveBed(
  quarn: Quarn,
  id: string,
  entryId: string,
  revision: Revision | undefined,
  by: string,
): Promise<MovedBed> {
  // Laying out takes a while, and the bed may be edited in the meantime. Then the result is thrown
  // away and the round starts again from the bed as it now is, with the checks for deletion and
  // printing made anew.
  for (;;) {
    const bed = quarn.beds.get(id);
    if (!bed || !revision)
      return create(MovedBedSchema, { title: "A bed", error: "it was deleted" });
    const { title, groupId } = bed;
    if (bed.state === BedState.PRINTING)
      return create(MovedBedSchema, { title, error: "it is printing now" });
    // Remembers the copies by id, as the laying out has to know which items got another shape.
    const changed = new Set(copiesOn(bed, entryId).map((item) => item.id));
    const renewed = bed.items.map((item) => (changed.has(item.id) ? onto(revision, item) : item));
    const reshaped = { ...bed, items: renewed };
    // A larger part may be for larger printers alone.
    const plate = plateOf(quarn, reshaped);
    // Ends in one of three ways: a sentence when something failed, nothing when there is no room,
    // or else the items in their places.
    const laid = await shapesOn(quarn, renewed)
      .then((files) => apart("room", { bed: { ...reshaped, plate }, changed, files }))
      .catch(sentenceOf);
    if (typeof laid === "string") return create(MovedBedSchema, { title, error: laid });
    // What somebody did to it meanwhile is not to be lost.
    if (quarn.beds.get(id)?.version !== bed.version) continue;
    if (!laid)
      return create(MovedBedSchema, { title, error: "its plate has no room for the new shape" });
    const { items, replaced } = laid;
    // From the version check down to the save nothing is awaited, so no other edit can come in
    // between.
    const sets = setsOf(quarn);
    // The save takes the whole group, so its other beds are handed over as they are and this one
    // with its new items.
    const beds = sets.bedsOf(groupId).map((it) => (it.id === id ? { ...it, items } : it));
    const state = { $typeName: "quarn.v1.SetState", groupId, version: bed.version, beds } as const;
    sets.save([state], { what: `moved a part onto revision ${revision.number}`, by });
    return create(MovedBedSchema, { title, moved: true, replaced });
  }
}

/**
 * Swaps the shape under an item. Its id and whatever else the revision does not set stay as they
 * were, so it remains the same copy on the bed.
 */
const onto = (revision: Revision, item: BedItem): BedItem => ({
  ...item,
  revisionId: revision.id,
  revisionNumber: revision.number,
  mesh: revision.mesh && create(Size3Schema, sizeOf(revision.mesh)),
  previewSha256: revision.previewSha256,
  thumbnailSha256: revision.thumbnailSha256,
  onshape: revision.onshape,
  registration: revision.registration,
  // Painted triangles are those of the old mesh.
  supportPaint: undefined,
});

/**
 * Leaves out the volume and the triangle count, which are no part of a size.
 */
const sizeOf = ({ x, y, z }: RevisionMesh) => ({ x, y, z });
