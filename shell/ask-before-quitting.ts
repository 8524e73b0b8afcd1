import { type BrowserWindow, dialog } from "electron";
import { pushes } from "../bridge/channels";
import type { PageCommand } from "../bridge/navigation";
import type { UnsavedWork } from "../bridge/records";
import { clock } from "./surroundings";

/** What a server that is there saves takes no longer. */
const LONGEST_MS = 3000;
const LOOK_EVERY_MS = 50;

/** What the person is asked when work would be lost; the second answer gives it up. */
const QUESTIONS = {
  quit: { as: "the application stays open", buttons: ["Keep open", "Quit and lose them"] },
  reload: { as: "the page stays as it is", buttons: ["Keep the page", "Reload and lose them"] },
  change: {
    as: "this computer stays with its quarn",
    buttons: ["Stay with it", "Change and lose them"],
  },
};
const WORK = {
  edits: {
    message: "Your last changes to a bed are not saved yet",
    why: "quarn does not answer. It gets them as soon as it does",
  },
  requests: {
    message: "What you asked for last has not reached quarn yet",
    why: "It does not answer. It gets it as soon as it does",
  },
  parts: { message: "Parts are still being brought in", why: "They come in" },
  words: { message: "The last words that you typed are not saved yet", why: "They are kept" },
};
type Leaving = keyof typeof QUESTIONS;

/** The windows whose pages hold work that the server does not have yet, with what it is. */
const windows = new Map<BrowserWindow, keyof typeof WORK>();
const asking: Partial<Record<Leaving, Promise<boolean>>> = {};
let givenUp = false;

export function noteUnsaved(window: BrowserWindow, work: UnsavedWork) {
  if (work) windows.set(window, work);
  else windows.delete(window);
}

/** Some page holds work that would be lost with it. */
const isUnsaved = () => [...windows.keys()].some((window) => !window.isDestroyed());

/** Tells whether to quit, once all work is saved or the person has decided; nothing when none is left. */
export function mayQuit(): Promise<boolean> | undefined {
  if (givenUp || !isUnsaved()) return undefined;
  return ask("quit", isUnsaved).then((quits) => {
    givenUp = quits && isUnsaved();
    return quits;
  });
}

/** Has a window's page start anew, once its work is saved or the person gives it up. */
export async function reload(window: BrowserWindow): Promise<void> {
  const holdsWork = () => windows.has(window) && !window.isDestroyed();
  if (holdsWork() && !(await ask("reload", holdsWork))) return;
  if (!window.isDestroyed()) window.reload();
}

/** Fails when the person stays with a quarn that still has work to save: another would not take it. */
export async function leaveQuarn(): Promise<void> {
  // What is being typed is for the change itself, as another quarn's code, and may need a second try.
  const holdsWork = () =>
    [...windows].some(([window, work]) => work !== "words" && !window.isDestroyed());
  if (holdsWork() && !(await ask("change", holdsWork))) {
    throw new Error("This computer stays with its quarn.");
  }
}

/** Whoever asks again while the person decides gets the same answer. */
function ask(leaving: Leaving, isLost: () => boolean): Promise<boolean> {
  asking[leaving] ??= decide(leaving, isLost).finally(() => {
    delete asking[leaving];
  });
  return asking[leaving];
}

/** A field hands over what was typed when it is left. It keeps the focus while other work may hold up the leaving. */
function leaveFields() {
  const leave: PageCommand = ":leave-field";
  for (const [window, work] of windows) {
    if (work === "words" && !window.isDestroyed()) window.webContents.send(pushes.navigate, leave);
  }
}

/** Gives the pages the time it takes to save their work, and tells whether all of it is. */
export async function saved(isLost = isUnsaved): Promise<boolean> {
  const until = clock.now() + LONGEST_MS;
  while (isLost() && clock.now() < until) {
    leaveFields();
    await new Promise<void>((done) => clock.setTimeout(done, LOOK_EVERY_MS));
  }
  return !isLost();
}

async function decide(leaving: Leaving, isLost: () => boolean): Promise<boolean> {
  if (await saved(isLost)) return true;
  const { as, buttons } = QUESTIONS[leaving];
  const { message, why } = WORK[[...windows.values()][0] ?? "edits"];
  const { response } = await dialog.showMessageBox({
    type: "warning",
    message,
    detail: `${why}, if ${as} until then.`,
    buttons,
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  });
  return response === 1;
}
