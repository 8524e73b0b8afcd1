import { type BrowserWindow, dialog } from "electron";
import { clock } from "./surroundings";

/** What a server that is there saves takes no longer. */
const LONGEST_MS = 3000;
const LOOK_EVERY_MS = 50;

/** The windows whose pages hold work that the server does not have yet. */
const windows = new Set<BrowserWindow>();
let asking: Promise<boolean> | undefined;
let givenUp = false;

export function noteUnsaved(window: BrowserWindow, some: boolean) {
  if (some) windows.add(window);
  else windows.delete(window);
}

/** Some page holds work that would be lost with it. */
export const isUnsaved = () => [...windows].some((window) => !window.isDestroyed());

/** Tells whether to quit, once all work is saved or the person has decided; nothing when none is left. */
export function mayQuit(): Promise<boolean> | undefined {
  if (givenUp || !isUnsaved()) return undefined;
  asking ??= decide().finally(() => {
    asking = undefined;
  });
  return asking;
}

async function decide(): Promise<boolean> {
  const until = clock.now() + LONGEST_MS;
  while (isUnsaved() && clock.now() < until) {
    await new Promise<void>((done) => clock.setTimeout(done, LOOK_EVERY_MS));
  }
  if (!isUnsaved()) return true;
  const { response } = await dialog.showMessageBox({
    type: "warning",
    message: "Your last changes to a bed are not saved yet",
    detail:
      "quarn does not answer. It gets them as soon as it does, if the application stays open until then.",
    buttons: ["Keep open", "Quit and lose them"],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  });
  givenUp = response === 1;
  return givenUp || !isUnsaved();
}
