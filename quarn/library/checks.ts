import { create } from "@bufbuild/protobuf";
import { type Entry, type OnshapeRef, type PartUpdate, PartUpdateSchema } from "../../protocol";
import { newsOf } from "../onshape/documents";
import { madeAt } from "../onshape/edits";
import type { Quarn } from "../quarn";

/** Asks Onshape what has become of a part since it was taken. */
export function checkUpdate(quarn: Quarn, entry: Entry): Entry {
  const { onshape, latest } = entry;
  if (!onshape) return entry;
  // It may have been taken elsewhere since its newest revision was made, with the same shape.
  const taken = { ...onshape, microversion: latest?.onshape?.microversion ?? "" };
  const now = BigInt(quarn.clock.now());
  return quarn.entries.put({ ...entry, update: updateOf(quarn, taken, now) });
}

/** What Onshape says of a part that was taken there. */
export function updateOf(quarn: Quarn, taken: OnshapeRef, checkedAt: bigint): PartUpdate {
  const { gone, changed, doc, since, version } = newsOf(taken);
  const changedAt = changed && doc ? madeAt(quarn, doc, since) : 0n;
  return create(PartUpdateSchema, { checkedAt, gone, changed, changedAt, ...version });
}
