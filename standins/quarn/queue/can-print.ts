// Which printers can print a queued bed, and why it waits where none can.
import {
  type Bed,
  type Printer,
  SliceState,
  type SliceSummary,
  type Target,
} from "../../../protocol";
import { blockingCodes } from "../printers/faults";
import { USUAL_NOZZLE } from "../slicer/presets";
import { filamentsOf, holds } from "./used-trays";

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

type Obstacle =
  "nozzle" | "filament" | "codes" | "access" | "commands" | "offline" | "broken" | "slice";

/** What keeps a printer from printing a bed when its turn comes; a plate can be cleared by then. */
export function obstacleOf(printer: Printer, bed: Bed): Obstacle | undefined {
  if (printer.broken) return "broken";
  if (!printer.online) return "offline";
  if (printer.accessCodeRefused) return "access";
  if (!printer.controlAllowed) return "commands";
  const model = bed.settings?.model;
  if (isSliced(bed) ? !summaryFor(bed, printer.model) : model && model !== printer.model)
    return "slice";
  if (!hasNozzle(printer, bed)) return "nozzle";
  if (filamentsOf(bed).some((needed) => !printer.trays.some(holds(needed)))) return "filament";
  return blockingCodes(printer).length ? "codes" : undefined;
}

const ONE: Record<Obstacle, string> = {
  filament: "does not hold its filament",
  codes: "reports a fault",
  access: "turns away quarn’s access code",
  commands: "takes no commands yet",
  offline: "is offline",
  broken: "is marked broken",
  slice: "has no slice of it",
  nozzle: "has another nozzle",
};

/** The obstacle that is told when several printers each have their own: the easiest to remove. */
const ORDER: Obstacle[] = [
  "codes",
  "filament",
  "access",
  "commands",
  "offline",
  "nozzle",
  "slice",
  "broken",
];

/** Why none of these printers can print a bed, in a sentence. */
export function whyNone(printers: Printer[], bed: Bed): string {
  if (bed.items.length === 0) return "It has no parts on it";
  if (bed.sliceState === SliceState.FAILED) return "It could not be sliced";
  const { target } = bed;
  if (!target || !(target.any || target.model || target.printerIds.length))
    return "No printer is chosen for it";
  const obstacles = printers.map((printer) => ({ printer, obstacle: obstacleOf(printer, bed) }));
  const first = ORDER.map((one) => obstacles.find(({ obstacle }) => obstacle === one)).find(
    Boolean,
  );
  if (!first?.obstacle) {
    if (target.printerIds.length) return "Every printer chosen for it was removed";
    return target.model ? `There is no ${target.model}` : "There is no printer";
  }
  if (printers.length === 1) return `${first.printer.name} ${ONE[first.obstacle]}`;
  const missing = filamentsOf(bed).find(
    (needed) => !printers.some(({ trays }) => trays.some(holds(needed))),
  );
  if (first.obstacle === "filament" && missing)
    return `No printer holds ${missing.material || "any filament"}${missing.color && " in its color"}`;
  return `${first.printer.name} ${ONE[first.obstacle]}`;
}
