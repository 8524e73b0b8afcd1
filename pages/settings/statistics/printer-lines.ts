import type { PrinterStats } from "../../../protocol";
import { brief, share, weight } from "./figure-words";
import { type Totals, totals } from "./figures";
import type { TableColumn } from "./table";

interface PrinterLine {
  id: string;
  name: string;
  all: Totals;
}

/** One for each printer, and for all of them where there are several. */
export function linesOf(printers: readonly PrinterStats[]): PrinterLine[] {
  const lines = printers.map((one) => ({
    id: one.printerId,
    name: one.printerName,
    all: totals([one]),
  }));
  if (printers.length > 1) lines.push({ id: "all", name: "All printers", all: totals(printers) });
  return lines;
}

/** Wide enough for usual figures, and for the long ones of a long time where there is room. */
const figure = (pixels: number) => `minmax(${pixels}px, max-content)`;

/** Each column, and how wide the table must be to have it. */
const COLUMNS: (TableColumn & { from?: number })[] = [
  { key: "name", label: "Printer", width: "minmax(56px, 1fr)" },
  { key: "prints", label: "Prints", width: figure(44), end: true },
  { key: "success", label: "Success", width: figure(56), end: true },
  { key: "printed", label: "Printed", width: figure(56), end: true },
  { key: "busy", label: "Busy", width: figure(44), end: true },
  { key: "average", label: "Average", width: figure(62), end: true },
  { key: "filament", label: "Filament", width: figure(62), end: true, from: 470 },
  { key: "signal", label: "Signal", width: figure(62), end: true, from: 540 },
];

export const columnsFor = (width: number): TableColumn[] =>
  COLUMNS.filter(({ from = 0 }) => width >= from);

/** What stands in each column; nothing where there is nothing to tell. */
export function cellsOf({ name, all }: PrinterLine): Record<string, string> {
  return {
    name,
    prints: String(all.ended),
    success: all.success === null ? "" : share(all.success),
    printed: brief(all.time.printing / 1000),
    busy: all.recorded > 0 ? share(all.busy) : "",
    average: brief(all.averageSeconds),
    filament: all.grams > 0 ? weight(all.grams) : "",
    signal: all.signal === null ? "" : `${Math.round(all.signal)} dBm`,
  };
}
