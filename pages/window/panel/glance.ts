import type { Job, Printer, Tray } from "../../../protocol";
import { running } from "../../data/printer-states";
import { countWords, groupsOf } from "../../queue/groups";

/** The queue in a few words. */
export function queueLine(queue: Job[]): string {
  return countWords(groupsOf(queue)) || "Nothing queued";
}

/** What a printer that waits for a print would print with: the tray in use, else the first loaded. */
export function trayShown(printer: Printer): Tray | undefined {
  const { broken, online, plateClear, trays } = printer;
  if (running(printer) || broken || !online || !plateClear) return undefined;
  const loaded = trays.filter(({ material }) => material);
  return loaded.find(({ active }) => active) ?? loaded[0];
}
