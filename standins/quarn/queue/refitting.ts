import { equals } from "@bufbuild/protobuf";
import { type Bed, BedPlateSchema } from "../../../protocol";
import { type Offer, offersOf, outdate, plateOf, roomsIn } from "../beds/plates";
import type { Quarn } from "../quarn";
import { summaryFor } from "./fit";

const roomsWith = (offers: readonly Offer[], bed: Bed) =>
  roomsIn(offers, bed).map((room) => JSON.stringify(room));

const isKnown = ({ variants, summary }: Bed, model: string) =>
  summary?.model === model || variants.some((variant) => variant.model === model);

function refit(quarn: Quarn, before: readonly Offer[], now: readonly Offer[]): void {
  // A printer that is marked broken has the same room once it is mended.
  const mended = (offers: readonly Offer[]) => offers.map((one) => ({ ...one, isBroken: false }));
  const [old, later] = [mended(before), mended(now)];
  for (const bed of quarn.beds.list()) {
    const rooms = roomsIn(now, bed);
    const next = { ...bed, plate: plateOf(quarn, bed, rooms) };
    const isSame = bed.plate && equals(BedPlateSchema, bed.plate, next.plate);
    const known = new Set(roomsWith(old, bed));
    const isUnchecked =
      rooms.some(({ model }) => !isKnown(bed, model)) ||
      !rooms.some(({ model }) => summaryFor(bed, model)) ||
      roomsWith(later, bed).some((room) => !known.has(room));
    if (bed.items.length > 0 && isUnchecked) outdate(next);
    else if (isSame) continue;
    quarn.beds.put(next);
  }
}

/** Beds that may go to any printer fit a new one too, and keep clear what its plate changer needs. */
export function followFleet(quarn: Quarn): void {
  let known = offersOf(quarn);
  quarn.records.follow((touched) => {
    if (!touched.has("printers") && !touched.has("changer kinds")) return;
    const now = offersOf(quarn);
    if (JSON.stringify(now) === JSON.stringify(known)) return;
    refit(quarn, known, now);
    known = now;
  });
}
