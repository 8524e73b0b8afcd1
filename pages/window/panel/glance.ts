import {
  type Job,
  JobState,
  type Printer,
  type Tray,
} from "../../../protocol/gen/quarn/v1/quarn_pb";
import { running } from "../../data/looks";

/** The queue in a few words. */
export function queueLine(queue: Job[]): string {
  const queued = queue.filter(({ state }) => state === JobState.QUEUED);
  const later = queued.filter((job) => job.later).length;
  const ready = queued.length - later;
  if (queued.length === 0) return "Nothing queued";
  const words = ready > 0 ? `${ready} ready` : "Nothing ready";
  return later > 0 ? `${words} · ${later} later` : words;
}

/** What a printer that waits for a print would print with: the tray in use, else the first loaded. */
export function trayShown(printer: Printer): Tray | undefined {
  const { broken, online, plateClear, trays } = printer;
  if (running(printer) || broken || !online || !plateClear) return undefined;
  const loaded = trays.filter(({ material }) => material);
  return loaded.find(({ active }) => active) ?? loaded[0];
}
