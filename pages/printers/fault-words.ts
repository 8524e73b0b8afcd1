/*
 * Puts a printer's fault into words for the page: a title, a tone, advice and a link. `faultOf`
 * supplies the fault, and `meaning` adds what it does to prints, depending on whether it still
 * blocks and whether a print is running. Without a fault there is nothing to show.
 */
import { type Printer, PrinterStatus } from "../../protocol";
import { faultOf, lookUp } from "../data/faults";
import { running } from "../data/printer-states";

interface FaultWords {
  tone: "warning" | "error";
  title: string;
  details: string[];
  codes: string[];
  /** It can be cleared. */
  blocks: boolean;
  /** The page that explains it. */
  page: string | undefined;
}

/** What a printer's fault is, and what it means for its prints. */
export function faultWords(p: Printer): FaultWords | undefined {
  const fault = faultOf(p);
  if (!fault) return undefined;
  const { title, details, codes, blocks } = fault;
  return {
    tone: p.status === PrinterStatus.PAUSED ? "warning" : "error",
    title: blocks ? title : `${title} (cleared)`,
    details: [...details, ...meaning(blocks, running(p))],
    codes,
    blocks,
    page: codes.map((code) => lookUp(code, p.id)).find(Boolean),
  };
}

/**
 * Whether the fault was cleared is asked first, so a cleared fault on a printing printer gets the
 * first text and not the advice to clear it.
 */
function meaning(blocks: boolean, printing: boolean): string[] {
  if (!blocks) {
    return [
      "You cleared it: quarn starts prints on it anyway. A code it reports later shows again.",
    ];
  }
  if (printing) {
    return [
      "Clear it when the print is going fine: it goes from here, and a code it reports later shows again.",
    ];
  }
  return [
    "quarn starts no print on it while it reports this. Clear it to start prints anyway: a code it reports later blocks again.",
    "When the printer’s own screen shows nothing wrong, the fault can still be held in it: turning the printer off and on again clears it.",
  ];
}
