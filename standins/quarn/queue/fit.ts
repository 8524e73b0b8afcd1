// Which printers can print a bed, and why others cannot.
import {
  type Bed,
  type Printer,
  SliceState,
  type SliceSummary,
  type Target,
  type Tray,
} from "../../../protocol";
import { blockingCodes } from "../printers/faults";
import { lineOfPreset } from "../slicer/filaments";

/** Two colours this near look the same on a part: the square of their distance in RGB. */
const SAME_COLOR = 4096;

export const isSliced = ({ stale, sliceState }: Bed) => !stale && sliceState === SliceState.READY;

/** How a bed was sliced for a printer model. */
export function summaryFor(bed: Bed, model: string): SliceSummary | undefined {
  const own = bed.variants.find((variant) => variant.model === model)?.summary;
  return own ?? (bed.summary?.model === model ? bed.summary : undefined);
}

export function isMeantFor({ printerIds, model, any }: Target, printer: Printer): boolean {
  if (printerIds.length) return printerIds.includes(printer.id);
  return model ? printer.model === model : any;
}

function sameColor(a: string, b: string): boolean {
  const part = (color: string, at: number) => Number.parseInt(color.slice(at, at + 2), 16);
  return [1, 3, 5].reduce((sum, at) => sum + (part(a, at) - part(b, at)) ** 2, 0) <= SAME_COLOR;
}

interface Needed {
  material: string;
  /** Empty = any. */
  color: string;
}

function filamentsOf({ settings, summary, stale }: Bed): Needed[] {
  if (settings?.anyFilament) return [];
  if (summary && !stale) return summary.filaments.filter(({ unused }) => !unused);
  const material = lineOfPreset(settings?.filament ?? "")?.material ?? "";
  return material ? [{ material, color: settings?.color ?? "" }] : [];
}

const holds =
  ({ material, color }: Needed) =>
  (tray: Tray) =>
    tray.material === material && (!color || sameColor(tray.color, color));

/** A slice in the colours that the printer holds, where any colour would do. */
export function inItsColors(slice: SliceSummary, { trays }: Printer): SliceSummary {
  const filaments = slice.filaments.map((filament) => {
    const tray = trays.find(holds(filament));
    return filament.color || filament.unused || !tray
      ? filament
      : { ...filament, color: tray.color };
  });
  const main = filaments.find(({ unused }) => !unused);
  return { ...slice, filaments, color: slice.color || (main?.color ?? "") };
}

/** The printer's trays while it prints a slice: those it takes its filaments from are in use. */
export function traysInUse({ trays }: Printer, { filaments }: SliceSummary): Tray[] {
  const used = filaments.filter(({ unused }) => !unused).map((one) => trays.find(holds(one)));
  return trays.map((tray) => ({ ...tray, active: used.includes(tray) }));
}

type Obstacle = "filament" | "codes" | "commands" | "offline" | "broken" | "slice";

/** What keeps a printer from printing a bed when its turn comes; a plate can be cleared by then. */
export function obstacleOf(printer: Printer, bed: Bed): Obstacle | undefined {
  if (printer.broken) return "broken";
  if (!printer.online) return "offline";
  if (!printer.controlAllowed) return "commands";
  if (isSliced(bed) && !summaryFor(bed, printer.model)) return "slice";
  if (filamentsOf(bed).some((needed) => !printer.trays.some(holds(needed)))) return "filament";
  return blockingCodes(printer).length ? "codes" : undefined;
}

const ONE: Record<Obstacle, string> = {
  filament: "does not hold its filament",
  codes: "reports a fault",
  commands: "takes no commands yet",
  offline: "is offline",
  broken: "is marked broken",
  slice: "has no slice of it",
};

/** The obstacle that is told when several printers each have their own: the easiest to remove. */
const ORDER: Obstacle[] = ["codes", "filament", "commands", "offline", "slice", "broken"];

/** Why none of these printers can print a bed, in a sentence. */
export function whyNone(printers: Printer[], bed: Bed): string {
  if (bed.sliceState === SliceState.FAILED) return "It could not be sliced";
  const { target } = bed;
  if (!target || !(target.any || target.model || target.printerIds.length))
    return "No printer is chosen for it";
  const obstacles = printers.map((printer) => ({ printer, obstacle: obstacleOf(printer, bed) }));
  const first = ORDER.map((one) => obstacles.find(({ obstacle }) => obstacle === one)).find(
    Boolean,
  );
  if (!first?.obstacle) return target.model ? `There is no ${target.model}` : "There is no printer";
  if (printers.length === 1) return `${first.printer.name} ${ONE[first.obstacle]}`;
  const [needed] = filamentsOf(bed);
  if (first.obstacle === "filament") return `No printer holds ${needed?.material} in its color`;
  return `${first.printer.name} ${ONE[first.obstacle]}`;
}
