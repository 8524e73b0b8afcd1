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
} from "../../../protocol";
import { withRoom } from "../beds/rooms";
import { setsOf } from "../beds/sets";
import type { Soup } from "../mesh/soup";
import { newsOf } from "../onshape/documents";
import { madeAt } from "../onshape/edits";
import type { Quarn } from "../quarn";
import { invalid } from "../refusals";
import { bring } from "./bringing";
import { libraryOf } from "./library";
import { shapesOf } from "./reading";

/** Asks Onshape what has become of a part since it was taken. */
export function checkUpdate(quarn: Quarn, entry: Entry): Entry {
  const taken = entry.latest?.onshape ?? entry.onshape;
  if (!taken) return entry;
  const now = BigInt(quarn.clock.now());
  return quarn.entries.put({ ...entry, update: updateOf(quarn, taken, now) });
}

/** What Onshape says of a part that was taken there. */
export function updateOf(quarn: Quarn, taken: OnshapeRef, checkedAt: bigint): PartUpdate {
  const { gone, changed, doc, since, version } = newsOf(taken);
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
      const revisionNumber = Math.min(...copies.map((item) => item.revisionNumber));
      const printed = quarn.jobs
        .list()
        .filter(({ bedId, state }) => bedId === bed.id && state === JobState.SUCCEEDED);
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
  const before = was.latest?.id;
  const { entry = was } = await bring(quarn, newest(was));
  const revision = entry.latest;
  const items = bedIds.flatMap((id) => quarn.beds.get(id)?.items ?? []);
  const shapes = new Map<string, Soup>();
  for (const { previewSha256 } of [...items, ...(revision ? [revision] : [])])
    if (previewSha256) shapes.set(previewSha256, await shapesOf(quarn).read(previewSha256));
  return quarn.change(() => {
    const created = revision?.id !== before;
    const beds = bedIds.map((id) => moveBed(quarn, id, entryId, revision, shapes, by));
    return { created, revision, beds, entry: checkUpdate(quarn, library.entry(entryId)) };
  });
}

/** The part as a person would take it from Onshape now. */
function newest({ onshape: ref, update }: Entry): NewPart {
  if (!ref) throw invalid("This part did not come from Onshape");
  const version = update?.versionId
    ? { versionId: update.versionId, versionName: update.versionName }
    : {};
  const value = { ...ref, ...version, microversion: "" };
  return create(NewPartSchema, { source: { case: "onshape", value } });
}

function moveBed(
  quarn: Quarn,
  id: string,
  entryId: string,
  revision: Revision | undefined,
  shapes: ReadonlyMap<string, Soup>,
  by: string,
): MovedBed {
  const bed = quarn.beds.get(id);
  if (!bed || !revision) return create(MovedBedSchema, { title: "A bed", error: "it was deleted" });
  const { title, groupId } = bed;
  if (bed.state === BedState.PRINTING)
    return create(MovedBedSchema, { title, error: "it is printing now" });
  const renewed = bed.items.map((item) =>
    item.entryId !== entryId
      ? item
      : {
          ...item,
          revisionId: revision.id,
          revisionNumber: 0,
          previewSha256: revision.previewSha256,
          thumbnailSha256: revision.thumbnailSha256,
          onshape: revision.onshape,
          registration: revision.registration,
          // Painted triangles are those of the old mesh.
          supportPaint: undefined,
        },
  );
  const changed = new Set(copiesOn(bed, entryId).map((item) => item.id));
  const shapeOf = (item: BedItem) => shapes.get(item.previewSha256) ?? new Float32Array();
  const laid = withRoom({ items: renewed, plate: bed.plate }, changed, shapeOf);
  if (!laid)
    return create(MovedBedSchema, { title, error: "its plate has no room for the new shape" });
  const { items, replaced } = laid;
  const sets = setsOf(quarn);
  const beds = sets.bedsOf(groupId).map((it) => (it.id === id ? { ...bed, items } : it));
  const state = { $typeName: "quarn.v1.SetState", groupId, version: bed.version, beds } as const;
  sets.save([state], { what: `moved a part onto revision ${revision.number}`, by });
  return create(MovedBedSchema, { title, moved: true, replaced });
}
