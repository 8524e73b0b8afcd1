import { equals } from "@bufbuild/protobuf";
import { BedPlateSchema, SliceState } from "../../../protocol";
import { modelsOf, outdate, plateOf } from "../beds/plates";
import { changerSettings } from "../printers/changers";
import type { Quarn } from "../quarn";
import { summaryFor } from "./fit";

/** All of the printers that beds are laid out and sliced for. */
const fleet = (quarn: Quarn) =>
  quarn.printers
    .list()
    .map((printer) => {
      const settings = changerSettings(quarn, printer).map(({ key, values }) => [key, values]);
      return JSON.stringify([printer.id, printer.model, Boolean(printer.broken), settings]);
    })
    .join("\n");

function refit(quarn: Quarn): void {
  for (const bed of quarn.beds.list()) {
    const plate = plateOf(quarn, bed);
    const next = { ...bed, plate };
    const isSliced = bed.sliceState === SliceState.READY && !bed.stale;
    const unsliced = modelsOf(quarn, bed).some(({ model }) => !summaryFor(bed, model));
    if (isSliced && unsliced) outdate(next);
    else if (bed.plate && equals(BedPlateSchema, bed.plate, plate)) continue;
    quarn.beds.put(next);
  }
}

/** Beds that may go to any printer fit a new one too, and keep clear what its plate changer needs. */
export function followFleet(quarn: Quarn): void {
  let known = fleet(quarn);
  quarn.records.follow((touched) => {
    if (!touched.has("printers") && !touched.has("changer kinds")) return;
    const now = fleet(quarn);
    if (now === known) return;
    known = now;
    refit(quarn);
  });
}
