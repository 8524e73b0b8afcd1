import type { BrowserWindow } from "electron";
import { pushes } from "../bridge/channels";
import type { PageCommand } from "../bridge/navigation";
import type { UnsavedWork } from "../bridge/records";
import { clock } from "./surroundings";

/** What a server that is there saves takes no longer. */
const LONGEST_MS = 3000;
export const LOOK_EVERY_MS = 50;

type Work = Exclude<UnsavedWork, "">;

/** The windows whose pages hold work that the server does not have yet, with what it is. */
const windows = new Map<BrowserWindow, Work>();

export function noteUnsaved(window: BrowserWindow, work: UnsavedWork) {
  if (work) windows.set(window, work);
  else windows.delete(window);
}

/** The first work that would be lost, of what counts. */
export const unsavedWork = (counts = (_holder: BrowserWindow, _work: Work) => true) =>
  [...windows].find(([holder, work]) => !holder.isDestroyed() && counts(holder, work))?.[1];

/** A field hands over what was typed when it is left. It keeps the focus while other work may hold up the leaving. */
function leaveFields() {
  const leave: PageCommand = ":leave-field";
  for (const [window, work] of windows) {
    if (work === "words" && !window.isDestroyed()) window.webContents.send(pushes.navigate, leave);
  }
}

/** Gives the pages the time it takes to save their work, and tells whether all of it is. */
export async function saved(lost: () => Work | undefined = unsavedWork): Promise<boolean> {
  const until = clock.elapsed() + LONGEST_MS;
  while (lost() && clock.elapsed() < until) {
    leaveFields();
    await new Promise<void>((done) => clock.setTimeout(done, LOOK_EVERY_MS));
  }
  return !lost();
}
