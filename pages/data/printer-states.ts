import { type Printer, PrinterStatus } from "../../protocol";
import { blocking } from "../../rules/printer-errors";
import { type Look, UNKNOWN } from "./state-badges";

// What is said of a printer: its state, also while it is not heard, and whether it takes a print.

const printerLooks: Partial<Record<PrinterStatus, Look>> = {
  [PrinterStatus.IDLE]: { label: "Idle", tone: "gray" },
  [PrinterStatus.PREPARING]: { label: "Preparing", tone: "blue" },
  [PrinterStatus.PRINTING]: { label: "Printing", tone: "blue" },
  [PrinterStatus.PAUSED]: {
    label: "Paused",
    tone: "orange",
    tip: "The print is paused and waits for you",
  },
  [PrinterStatus.FINISHED]: { label: "Finished", tone: "green" },
  [PrinterStatus.FAILED]: {
    label: "Print failed",
    tone: "red",
    tip: "The printer says its last print failed",
  },
};

export function printerLook({ broken, online, status, stopped }: Printer): Look {
  if (broken) {
    const tip = "Marked broken: quarn leaves it alone until it is marked mended";
    return { label: "Broken", tone: "red", tip };
  }
  if (!online) return { label: "Offline", tone: "gray", tip: "quarn does not hear from it now" };
  if (status === PrinterStatus.FAILED && stopped) return { label: "Print stopped", tone: "gray" };
  return printerLooks[status] ?? UNKNOWN;
}

export function running({ status }: Printer): boolean {
  return (
    status === PrinterStatus.PRINTING ||
    status === PrinterStatus.PREPARING ||
    status === PrinterStatus.PAUSED
  );
}

/** Nobody hears any more how its print goes: whoever calls the printer broken or gone ends that. */
export const hasLostPrint = (printer: Printer) => !printer.online && running(printer);

/** Why a printer takes no new print; empty when nothing keeps it. */
export function waiting(printer: Printer): string {
  if (printer.broken) return "Waits until it is marked mended";
  if (!printer.online) return "Waits until it is online";
  if (running(printer)) return "Waits for this print to end";
  if (blocking(printer).length > 0) return "Waits until its fault is cleared";
  if (printer.accessCodeRefused) return "Waits for its new access code";
  if (!printer.controlAllowed) return "Waits until it takes commands";
  if (!printer.plateClear) return "Waits for a clear plate";
  return "";
}

/** What a running print is doing, and its progress bar's colour. */
export function progressLook({ online, status, current }: Printer): {
  doing: string;
  tone: "orange" | "accent" | "gray";
} {
  // It may have ended since.
  if (!online) return { doing: "As last seen", tone: "gray" };
  if (status === PrinterStatus.PAUSED) return { doing: "Paused", tone: "orange" };
  const stage = current?.stage;
  if (stage && stage !== "Printing") return { doing: stage, tone: "accent" };
  const preparing = status === PrinterStatus.PREPARING;
  return { doing: preparing ? "Preparing" : "Printing", tone: "accent" };
}

export function plateLook(clear: boolean): Look {
  if (clear) return { label: "Clear", tone: "green" };
  const tip = "The next print waits until the plate is clear";
  return { label: "Not clear", tone: "orange", tip };
}

/** Why a printer takes no commands, in a sentence without its end; empty when it does. */
export function whyNoCommands({ name, accessCodeRefused, controlAllowed }: Printer): string {
  if (accessCodeRefused) return `${name} turns away quarn’s access code`;
  return controlAllowed ? "" : `${name} does not take commands from quarn yet`;
}

export function controlLook({ controlAllowed }: Printer): Look {
  if (controlAllowed) return { label: "Takes commands", tone: "green" };
  const tip = "quarn can watch this printer but cannot start or stop its prints";
  return { label: "Read only", tone: "gray", tip };
}

/** Who said whether a plate is clear. */
export function markBy(by: string): string {
  return by === "the person, through Vumo" ? "You, through Vumo" : by;
}

const marks: Record<string, string> = {
  camera: "From the camera",
  asked: "Asked on the phone",
  hand: "By hand",
  print: "By a print",
  changer: "By its plate changer",
};

/** How it was known whether a plate is clear. */
export function markHow(how: string): string {
  return marks[how] ?? how;
}
