import { type Printer, PrinterStatus } from "../../protocol";
import { blocking, faultsIn, plainCode } from "../../rules/printer-errors";

/** Where the printers' maker explains the codes they report. */
const CODES_SITE = "https://e.bambulab.com";

interface Fault {
  title: string;
  details: string[];
  codes: string[];
  /** It keeps prints off the printer. */
  blocks: boolean;
}

export function faultOf(printer: Printer): Fault | undefined {
  const blocks = blocking(printer);
  // While a print is paused, what was cleared may still be why.
  const paused = printer.status === PrinterStatus.PAUSED;
  const errors = paused ? faultsIn(printer) : blocks;
  if (errors.length === 0) return undefined;
  const fault = { codes: errors.map(({ code }) => code), blocks: blocks.length > 0 };
  const [shortest, ...others] = errors
    .map(({ message }) => message)
    .filter((message) => message.trim())
    .sort((a, b) => a.length - b.length)
    .map((message) => message.trim());
  if (shortest === undefined) {
    const details = ["Bambu's list has no words for it."];
    return { title: "The printer reports a fault", details, ...fault };
  }
  const { head, rest } = firstSentence(shortest);
  const details = new Set(rest ? [rest, ...others] : others);
  return { title: head, details: [...details], ...fault };
}

function firstSentence(text: string): { head: string; rest: string } {
  const [, head = text, rest = ""] = /^(.+?[.!?])\s+(.+)$/s.exec(text) ?? [];
  return { head: head.replace(/\.$/, ""), rest };
}

/** The page that explains a code, for the codes that have one. */
export function lookUp(code: string, serial: string): string | undefined {
  if (!code.startsWith("HMS_")) return undefined;
  const about = `e=${plainCode(code)}&d=${encodeURIComponent(serial)}`;
  return `${CODES_SITE}/index.php?${about}&s=device_hms&lang=en`;
}
