/*
 * Keeps two records in step: a plate names the printer it lies on and the side facing up, and the
 * printer carries its own copy of that plate. Placing goes through putPlate, which clears both
 * ends of the old link with takeOff before it writes the new one. removePlate takes the same path
 * before it deletes, and updatePlate renews the printer's copy after an edit.
 */
import { randomBytes } from "node:crypto";
import { create } from "@bufbuild/protobuf";
import {
  type BuildPlate,
  BuildPlateSchema,
  BuildPlateSide,
  type Printer,
  type PrinterBuildPlate,
  PrinterBuildPlateSchema,
} from "../../protocol";
import type { Quarn } from "../quarn";
import { found, invalid } from "../refusals";
import { note } from "./log";

/** What the sides are called that nobody has given a name. */
export const UNNAMED_SIDES = ["first side", "second side"] as const;

/**
 * Any side but SECOND counts as the first, and an empty name falls back to the unnamed one.
 */
const sideName = ({ firstSide, secondSide }: BuildPlate, side: BuildPlateSide) =>
  side === BuildPlateSide.SECOND ? secondSide || UNNAMED_SIDES[1] : firstSide || UNNAMED_SIDES[0];

/**
 * The time is handed in, since an edit has to keep the old one while a move sets a new one.
 */
const lying = (plate: BuildPlate, since: bigint): PrinterBuildPlate =>
  create(PrinterBuildPlateSchema, {
    id: plate.id,
    side: plate.sideUp,
    type: plate.type,
    name: plate.name,
    sideName: sideName(plate, plate.sideUp),
    since,
  });

export function createPlate(
  quarn: Quarn,
  {
    type,
    name,
    firstSide,
    secondSide,
  }: Pick<BuildPlate, "type" | "name" | "firstSide" | "secondSide">,
): BuildPlate {
  if (!type) throw invalid("A build plate has a type");
  const id = randomBytes(6).toString("hex");
  return quarn.buildPlates.put(create(BuildPlateSchema, { id, type, name, firstSide, secondSide }));
}

/** Changes what is written on a plate; where it lies stays as it is. */
export function updatePlate(quarn: Quarn, asked: BuildPlate | undefined): void {
  const plate = found(quarn.buildPlates.get(asked?.id ?? ""), "the build plate");
  const { type, name, firstSide, secondSide } = asked as BuildPlate;
  // Starts from the stored plate, so a printer or side up that the caller sends along has no
  // effect.
  const now = quarn.buildPlates.put({ ...plate, type, name, firstSide, secondSide });
  const printer = quarn.printers.get(plate.printerId);
  if (printer?.buildPlate)
    quarn.printers.put({ ...printer, buildPlate: lying(now, printer.buildPlate.since) });
}

function takeOff(quarn: Quarn, printer: Printer): Printer {
  const plate = quarn.buildPlates.get(printer.buildPlate?.id ?? "");
  if (plate) quarn.buildPlates.put({ ...plate, printerId: "", sideUp: BuildPlateSide.UNSPECIFIED });
  return quarn.printers.put({ ...printer, buildPlate: undefined });
}

export function removePlate(quarn: Quarn, id: string, by: string): void {
  const plate = found(quarn.buildPlates.get(id), "the build plate");
  // Has to come before the delete: putPlate clears the printer's copy, which would otherwise
  // outlive the plate.
  if (quarn.printers.has(plate.printerId)) putPlate(quarn, plate.printerId, "", 0, by);
  quarn.buildPlates.delete(id);
}

/** Puts a plate on a printer, from wherever it lay; no id leaves the printer without one. */
export function putPlate(
  quarn: Quarn,
  printerId: string,
  plateId: string,
  side: BuildPlateSide,
  by: string,
): void {
  const printer = found(quarn.printers.get(printerId), "the printer");
  const since = BigInt(quarn.clock.now());
  const wanted = plateId ? found(quarn.buildPlates.get(plateId), "the build plate") : undefined;
  const elsewhere = quarn.printers.get(wanted?.printerId ?? "");
  if (elsewhere && elsewhere.id !== printerId) {
    takeOff(quarn, elsewhere);
    const text = `${wanted?.name || wanted?.type} is on ${printer.name} now`;
    note(quarn, { printerId: elsewhere.id, kind: "buildplate", text, by });
  }
  // Runs even if the same plate is only turned over. The wanted plate was read before this, but
  // its printer and side are both overwritten below.
  const bare = takeOff(quarn, printer);
  if (!wanted) {
    note(quarn, { printerId, kind: "buildplate", text: "no build plate recorded", by });
    return;
  }
  const sideUp = side || BuildPlateSide.FIRST;
  const plate = quarn.buildPlates.put({ ...wanted, printerId, sideUp });
  quarn.printers.put({ ...bare, buildPlate: lying(plate, since) });
  const text = `${plate.name || plate.type}, ${sideName(plate, sideUp)} up`;
  note(quarn, { printerId, kind: "buildplate", text, by });
}
