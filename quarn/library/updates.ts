/*
 * Tells which beds hold a part and whether they lag behind its newest revision, and moves chosen
 * beds onto that revision. An update first brings in the part if it has changed, then takes the
 * beds in turn; a bed that is refused yields a result with an error, and the rest go on. A move
 * renews the copies, has the bed laid out again, and saves only if the bed's version is still the
 * one it began with.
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
  type PartBed,
  PartBedSchema,
  type Revision,
  type RevisionMesh,
  Size3Schema,
} from "../../protocol";
import { isStillToPrint } from "../../rules/still-to-print";
import { plateOf } from "../beds/plates";
import { setsOf } from "../beds/sets";
import type { Quarn } from "../quarn";
import { invalid, sentenceOf } from "../refusals";
import { apart } from "../threads";
import { bring } from "./bringing";
import { libraryOf } from "./library";
import { shapesOn } from "./reading";

const copiesOn = (bed: Bed, entryId: string) =>
  bed.items.filter((item) => item.entryId === entryId);

export function bedsWith(quarn: Quarn, entryId: string): PartBed[] {
  const { latest, update } = libraryOf(quarn).entry(entryId);
  const newest = latest?.number ?? 0;
  const isChanged = update?.changed ?? false;
  return quarn.beds
    .list()
    .filter((bed) => copiesOn(bed, entryId).length > 0)
    .map((bed) => {
      const copies = copiesOn(bed, entryId);
      // The oldest copy speaks for the whole bed: copies at revisions 2 and 4 give 2, which is
      // behind when the newest is 5. The filter above leaves at least one copy, so the minimum is
      // never Infinity.
      const revisionNumber = Math.min(...copies.map((item) => item.revisionNumber));
      // A lowest number of 0 does not count as behind, nor does anything when the part has no
      // latest revision.
      const isBehind = revisionNumber > 0 && revisionNumber < newest;
      const printed = quarn.jobs
        .by("bedId", bed.id)
        .filter(({ state }) => state === JobState.SUCCEEDED);
      // The 0 inside Math.max covers a bed without a succeeded job; with no arguments it would
      // give -Infinity, which BigInt refuses with an error.
      return create(PartBedSchema, {
        bedId: bed.id,
        title: bed.title,
        folder: quarn.folders.get(bed.folderId)?.name ?? "",
        updatedAt: bed.updatedAt,
        state: bed.state,
        queued: bed.queued,
        printed: bed.printed,
        lastPrintedAt: BigInt(Math.max(0, ...printed.map(({ startedAt }) => Number(startedAt)))),
        revisionNumber,
        behind: isBehind,
        // What is still to be printed is most likely wanted in its new shape.
        suggested: (isBehind || isChanged) && isStillToPrint(bed),
        copies: copies.length,
      });
    })
    .sort((a, b) => Number(b.updatedAt - a.updatedAt));
}

/** Brings in the part when it has changed in Onshape, and puts the newest on these beds in the old one's place. */
export async function updatePart(quarn: Quarn, entryId: string, bedIds: string[], by: string) {
  const library = libraryOf(quarn);
  const was = library.entry(entryId);
  // For an unchanged part the empty object lets entry fall back to what was read above, so the
  // beds move onto the latest revision already held.
  const { entry = was } = was.update?.changed ? await bring(quarn, newest(was), by) : {};
  const revision = entry.latest;
  const beds: MovedBed[] = [];
  // One bed after another, because each move saves all beds of its group and two of the given beds
  // may share one.
  for (const id of bedIds) beds.push(await moveBed(quarn, id, entryId, revision, by));
  return {
    created: revision?.id !== was.latest?.id,
    revision,
    beds,
    entry: library.entry(entryId),
  };
}

/** The part as a person would take it from Onshape now. */
function newest({ onshape: ref, update }: Entry): NewPart {
  if (!ref) throw invalid("This part did not come from Onshape");
  const version = update?.versionId
    ? { versionId: update.versionId, versionName: update.versionName }
    : {};
  // Later fields win: the update's version, if it has one, replaces that of the stored reference,
  // and the old microversion is blanked and not carried along.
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
  // Each round reads the bed afresh, since laying it out takes time in which others may change it.
  // A changed version discards the work and starts over.
  for (;;) {
    const bed = quarn.beds.get(id);
    if (!bed || !revision)
      return create(MovedBedSchema, { title: "A bed", error: "it was deleted" });
    const { title, groupId } = bed;
    if (bed.state === BedState.PRINTING && !isStillToPrint(bed))
      return create(MovedBedSchema, { title, error: "it is printing now" });
    const copies = copiesOn(bed, entryId);
    const changed = new Set(copies.map((item) => item.id));
    const renewed = bed.items.map((item) => (changed.has(item.id) ? onto(revision, item) : item));
    const reshaped = { ...bed, items: renewed };
    // A larger part may be for larger printers alone.
    const plate = plateOf(quarn, reshaped);
    // Three outcomes come out of this: a string is the sentence of a failure, an empty result
    // means no room, and anything else is the new layout.
    const laid = await shapesOn(quarn, renewed)
      .then((files) => apart("room", { bed: { ...reshaped, plate }, changed, files }))
      .catch(sentenceOf);
    if (typeof laid === "string") return create(MovedBedSchema, { title, error: laid });
    // What somebody did to it meanwhile is not to be lost.
    if (quarn.beds.get(id)?.version !== bed.version) continue;
    if (!laid)
      return create(MovedBedSchema, { title, error: "its plate has no room for the new shape" });
    const { items, replaced, unmarked } = laid;
    // Counted on the copies as they were, because the renewed ones have already lost their paint.
    const unpainted = copies.filter((item) => losesPaint(item, revision)).length;
    const sets = setsOf(quarn);
    const beds = sets.bedsOf(groupId).map((it) => (it.id === id ? { ...it, items } : it));
    const state = { $typeName: "quarn.v1.SetState", groupId, version: bed.version, beds } as const;
    // Nothing is awaited between the version check and this save, so no other code on this thread
    // can change the bed in between.
    sets.save([state], { what: `moved a part onto revision ${revision.number}`, by });
    return create(MovedBedSchema, { title, moved: true, replaced, unpainted, unmarked });
  }
}

/**
 * The item keeps its id, by which the set of changed ids still finds it after the swap.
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
  // Where only the paint had supports, the new shape is to be held wherever it hangs.
  ...(losesPaint(item, revision) && { supportPaint: undefined, supportsOnlyMarked: false }),
});

/** What is painted are triangles and faces of one shape. */
function losesPaint({ previewSha256, supportPaint }: BedItem, revision: Revision): boolean {
  const { triangles = [], blocked = [], faces = [] } = supportPaint ?? {};
  const isPainted = triangles.length + blocked.length + faces.length > 0;
  // An equal preview hash counts as the same shape, so paint survives a revision that left the
  // shape alone.
  return isPainted && previewSha256 !== revision.previewSha256;
}

const sizeOf = ({ x, y, z }: RevisionMesh) => ({ x, y, z });
