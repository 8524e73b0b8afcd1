import type { BrowserWindow } from "electron";
import { clock } from "./surroundings";

/** With the server out of reach, work cannot be saved however long one waits. */
const LONGEST_MS = 5000;
const LOOK_EVERY_MS = 50;

/** The windows whose pages hold work that the server does not have yet. */
const windows = new Set<BrowserWindow>();
let waiting: Promise<void> | undefined;
let waited = false;

export function noteUnsaved(window: BrowserWindow, some: boolean) {
  if (some) windows.add(window);
  else windows.delete(window);
}

const isUnsaved = () => [...windows].some((window) => !window.isDestroyed());

/** Settles once all work is saved, or has had its time; nothing when there is none to wait for. */
export function untilSaved(): Promise<void> | undefined {
  if (waited || !isUnsaved()) return undefined;
  waiting ??= (async () => {
    const giveUp = Date.now() + LONGEST_MS;
    while (isUnsaved() && Date.now() < giveUp) {
      await new Promise<void>((done) => clock.setTimeout(done, LOOK_EVERY_MS));
    }
    waited = true;
  })();
  return waiting;
}
