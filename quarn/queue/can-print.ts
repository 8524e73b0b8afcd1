// Which printers can print a queued bed, and why it waits where none can.
import { type Bed, type Printer, SliceState, type SliceSummary, type Target } from "../../protocol";
import { mayHavePlate } from "../../rules/build-plates";
import { blockingFaults } from "../printers/faults";
import { USUAL_NOZZLE } from "../slicer/presets";
import { filamentsOf, holds, wordsFor } from "./used-trays";

export const isSliced = ({ stale, sliceState }: Bed) => !stale && sliceState === SliceState.READY;

/** How a bed was sliced for a printer model. */
export function summaryFor(bed: Bed, model: string): SliceSummary | undefined {
  const own = bed.variants.find((variant) => variant.model === model);
  if (own) return own.summary;
  return bed.summary?.model === model ? bed.summary : undefined;
}

export function isMeantFor({ printerIds, model, any }: Target, printer: Printer): boolean {
  if (printerIds.length) return printerIds.includes(printer.id);
  return model ? printer.model === model : any;
}

/** A printer that does not tell its nozzle has the one that is asked for. */
function hasNozzle(printer: Printer, { settings }: Bed): boolean {
  const size = Number.parseFloat(printer.nozzle) || 0;
  return !size || Math.abs(size - (settings?.nozzle || USUAL_NOZZLE)) < 0.01;
}

/** Why a printer takes no print at all; empty when it does. */
export function takesNothing(printer: Printer): string {
  if (printer.broken) return "Marked broken";
  if (!printer.online) return "Offline";
  if (printer.accessCodeRefused) return "Turns away quarn’s access code";
  if (!printer.controlAllowed) return "Takes no commands yet";
  return blockingFaults(printer).length ? "Reports a fault" : "";
}

type Lack = "plate" | "filament" | "nozzle" | "slice";

type Obstacle = Lack | "codes" | "access" | "commands" | "offline" | "broken";

const filamentLacking = ({ trays }: Printer, bed: Bed) =>
  filamentsOf(bed).find((needed) => !trays.some(holds(needed)));

/** What a bed needs that a printer does not have. */
function lackOf(printer: Printer, bed: Bed): Lack | undefined {
  const { model, plateType } = bed.settings ?? {};
  if (bed.items.length === 0 || bed.sliceState === SliceState.FAILED) return "slice";
  if (isSliced(bed) ? !summaryFor(bed, printer.model) : model && model !== printer.model)
    return "slice";
  if (!hasNozzle(printer, bed)) return "nozzle";
  if (filamentLacking(printer, bed)) return "filament";
  return mayHavePlate(printer, plateType ?? "") ? undefined : "plate";
}

/** What keeps a printer from printing a bed when its turn comes; a plate can be cleared by then. */
export function obstacleOf(printer: Printer, bed: Bed): Obstacle | undefined {
  if (printer.broken) return "broken";
  const lack = lackOf(printer, bed);
  // It lacks that also once it is online again.
  if (lack) return lack;
  if (!printer.online) return "offline";
  if (printer.accessCodeRefused) return "access";
  if (!printer.controlAllowed) return "commands";
  return blockingFaults(printer).length ? "codes" : undefined;
}

/** What is told of several printers that each have their own obstacle: the easiest to remove. */
const ORDER: (Obstacle | undefined)[] = [
  "codes",
  "plate",
  "filament",
  "access",
  "commands",
  "offline",
  "nozzle",
  "slice",
  "broken",
];

function noSlice({ variants }: Bed, printer: Printer): string {
  const { sliceState, sliceError } = variants.find(({ model }) => model === printer.model) ?? {};
  if (sliceState === SliceState.PENDING) return "waits for its slice";
  return sliceError ? `cannot print it: ${sliceError}` : "has no slice of it";
}

function wordsOf(obstacle: Obstacle, printer: Printer, bed: Bed): string {
  const missing = filamentLacking(printer, bed);
  const words: Record<Obstacle, string> = {
    plate: `has no ${bed.settings?.plateType} on it`,
    filament: `holds no ${missing && wordsFor(missing)}`,
    codes: "reports a fault",
    access: "turns away quarn’s access code",
    commands: "takes no commands yet",
    offline: "is offline",
    broken: "is marked broken",
    slice: noSlice(bed, printer),
    nozzle: "has another nozzle",
  };
  return words[obstacle];
}

/** Why none of these printers can print a bed, in a sentence. */
export function whyNone(printers: Printer[], bed: Bed): string {
  if (bed.items.length === 0) return "It has no parts on it";
  if (bed.sliceState === SliceState.FAILED) return "It could not be sliced";
  const { target } = bed;
  if (!target || !(target.any || target.model || target.printerIds.length))
    return "No printer is chosen for it";
  if (printers.length === 0) {
    if (target.printerIds.length) return "Every printer chosen for it was removed";
    return target.model ? `There is no ${target.model}` : "There is no printer";
  }
  const none = target.printerIds.length
    ? "None of its printers"
    : `No ${target.model || "printer"}`;
  const missing = filamentsOf(bed).find(
    (needed) => !printers.some(({ trays }) => trays.some(holds(needed))),
  );
  if (missing && printers.length > 1) return `${none} holds ${wordsFor(missing)}`;
  const plateType = bed.settings?.plateType ?? "";
  if (printers.length > 1 && !printers.some((printer) => mayHavePlate(printer, plateType)))
    return `${none} has the ${plateType} on it`;
  // One that has all it needs, or at least its filament, is worth more than one that could be given it.
  const fitting = printers.filter((printer) => !lackOf(printer, bed));
  const holders = printers.filter((printer) => !filamentLacking(printer, bed));
  const told = [fitting, holders, printers]
    .find(({ length }) => length > 0)
    ?.map((printer) => ({ printer, obstacle: obstacleOf(printer, bed) }))
    .sort((a, b) => ORDER.indexOf(a.obstacle) - ORDER.indexOf(b.obstacle))[0];
  if (!told?.obstacle) return "";
  const isHolder = holders.includes(told.printer) && holders.length < printers.length;
  const words = wordsOf(told.obstacle, told.printer, bed);
  return `${told.printer.name} ${isHolder ? "holds its filament and " : ""}${words}`;
}
