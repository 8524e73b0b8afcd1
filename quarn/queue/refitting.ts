import { create, equals } from "@bufbuild/protobuf";
import { type Bed, BedPlateSchema, BedVariantSchema, SliceState } from "../../protocol";
import { type Offer, offersOf, outdate, plateOf, roomsIn } from "../beds/plates";
import type { Quarn } from "../quarn";
import { variantOf } from "../slicer/sliced-bed";
import { isSliced } from "./can-print";

/** A printer that is marked broken has the same room once it is mended. */
const mended = (offers: readonly Offer[]) => offers.map((one) => ({ ...one, isBroken: false }));

/** The bed for the printers as they are now: what no longer holds of its slice is to be made anew. */
function refitted(bed: Bed, before: readonly Offer[], now: readonly Offer[]): Bed {
  const known = new Set(roomsIn(mended(before), bed).map((room) => JSON.stringify(room)));
  const same = roomsIn(mended(now), bed)
    .filter((room) => known.has(JSON.stringify(room)))
    .map(({ model }) => model);
  const had = bed.variants.length > 0 || !bed.summary ? bed.variants : [variantOf(bed.summary)];
  const kept = had.filter(({ model }) => same.includes(model));
  const models = roomsIn(now, bed).map(({ model }) => model);
  const missing = models.filter((model) => !kept.some((variant) => variant.model === model));
  const isPrintable = kept.some(({ model, summary }) => summary && models.includes(model));
  if (isSliced(bed) && isPrintable) {
    if (missing.length === 0 && kept.length === had.length) return bed;
    // Meanwhile it prints on the others.
    const sliceState = SliceState.PENDING;
    const pending = missing.map((model) => create(BedVariantSchema, { model, sliceState }));
    return { ...bed, variants: [...kept, ...pending] };
  }
  const next = { ...bed };
  outdate(next);
  return next;
}

function refit(quarn: Quarn, before: readonly Offer[], now: readonly Offer[]): void {
  for (const bed of quarn.beds.list()) {
    const plate = plateOf(quarn, bed, roomsIn(now, bed));
    const isSame = bed.plate && equals(BedPlateSchema, bed.plate, plate);
    const next = bed.items.length > 0 ? refitted(bed, before, now) : bed;
    if (next !== bed || !isSame) quarn.beds.put({ ...next, plate });
  }
}

/** Beds that may go to any printer fit a new one too, and keep clear what its plate changer needs. */
export function followFleet(quarn: Quarn): void {
  const known = quarn.note("what printers offer", offersOf(quarn));
  quarn.records.follow((touched) => {
    if (!touched.has("printers") && !touched.has("changer kinds")) return;
    const now = offersOf(quarn);
    const before = known.value;
    if (JSON.stringify(now) === JSON.stringify(before)) return;
    refit(quarn, before, now);
    known.value = now;
  });
}
