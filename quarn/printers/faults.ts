import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { type Printer, type PrinterError, PrinterErrorSchema, PrinterStatus } from "../../protocol";
import { blocking, faultsIn } from "../../rules/printer-errors";
import type { Quarn } from "../quarn";
import { note } from "./log";

/** What is wrong, as the printer tells it, in whole sentences. */
export function faultWords(reported: Pick<Printer, "errors">): string {
  const words = faultsIn(reported).map(({ message }) => message.trim().replace(/[^.!?]$/, "$&."));
  return words.filter(Boolean).join(" ") || "The printer reports a fault without words for it.";
}

/** What keeps prints off the printer. What holds up the one that is on it goes with that. */
export const blockingFaults = (printer: Printer): PrinterError[] =>
  printer.status === PrinterStatus.PAUSED ? [] : blocking(printer);

/** What the printer reports from now on. A code that it reports anew blocks again. */
export function report(
  quarn: Quarn,
  printer: Printer,
  errors: MessageInitShape<typeof PrinterErrorSchema>[],
): Printer {
  const now = errors.map((error) => create(PrinterErrorSchema, error));
  const had = (code: string) => printer.errors.some((error) => error.code === code);
  const has = (code: string) => now.some((error) => error.code === code);
  for (const { code, message } of now.filter((error) => !had(error.code)))
    note(quarn, { printerId: printer.id, kind: "error", text: message || code });
  for (const { code, message } of printer.errors.filter((error) => !has(error.code)))
    note(quarn, { printerId: printer.id, kind: "cleared", text: message || code });
  const codesAside = printer.codesAside.filter((code) => had(code) && has(code));
  return quarn.printers.put({ ...printer, errors: now, codesAside });
}
