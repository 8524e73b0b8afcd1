import type { Printer, PrinterError } from "../protocol";

/** What a printer reports when a print was cancelled, which is no fault. */
const CANCELED = ["0300400C", "0500400E"];

/** A code as the printers' maker lists it. */
export function plainCode(code: string): string {
  return code.replace(/^HMS_/, "").replaceAll("_", "").toUpperCase();
}

function canceled(code: string): boolean {
  return CANCELED.includes(plainCode(code));
}

export function faultsIn({ errors }: Pick<Printer, "errors">): PrinterError[] {
  return errors.filter(({ code }) => !canceled(code));
}

/** The errors that keep prints off a printer. */
export function blocking(printer: Pick<Printer, "errors" | "codesAside">): PrinterError[] {
  return faultsIn(printer).filter(({ code }) => !printer.codesAside.includes(code));
}
